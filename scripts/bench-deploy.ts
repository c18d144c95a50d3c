import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DeployStage } from '../apps/desktop/test/support/deploy-stage.ts'
import type { Result } from './bench-stage.ts'

const STEPS = 20
const UPLOAD_MEGABYTES = 50

/** A publish beside the same commands and the same copy by hand. */
export async function measureDeploy(folder: string): Promise<Result[]> {
  const stage = await DeployStage.open()
  const { server, transport, host } = stage
  const file = join(folder, 'upload')
  writeFileSync(file, Buffer.alloc(UPLOAD_MEGABYTES * 1024 * 1024, 'x'))
  const commands = Array.from({ length: STEPS }, (_, step) => `echo ${step} >> log; ls`)
  const byHand = (program: string, args: readonly string[], input = '') =>
    new Promise<void>((resolve) => {
      const client = spawn(join(host.clientFolder(), program), ['-o', 'StrictHostKeyChecking=accept-new', ...args])
      client.stdin.end(input)
      client.stdout.resume()
      client.on('close', () => resolve())
    })
  const login = `deploy@${server.host}`
  try {
    const plainSteps = await secondsUntil(() =>
      byHand('ssh', ['-tt', '-p', String(server.port), login], `${commands.join('\n')}\nexit\n`),
    )
    const steps = await secondsUntil(async () => {
      const session = transport.openMainSession()
      for (const command of commands) await session.sshExec(command)
      await session.close()
    })
    const plainCopy = await secondsUntil(() => byHand('scp', ['-P', String(server.port), file, `${login}:plain`]))
    const copy = await secondsUntil(() =>
      transport.runScp({ localPath: file, remotePath: 'copy', isFolder: false }, () => {}),
    )
    return [
      {
        name: `${STEPS} quick steps on a server, beyond those in one plain login`,
        value: steps - plainSteps,
        unit: 's',
        limit: { below: 10 },
      },
      { name: 'Upload speed beside plain scp', value: (plainCopy / copy) * 100, unit: '%', limit: { atLeast: 60 } },
    ]
  } finally {
    await stage.close()
  }
}

async function secondsUntil(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return (performance.now() - startedAt) / 1000
}
