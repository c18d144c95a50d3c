/*
 * Takes pictures of the deploy view from empty to a failed run. `fillCentre` replaces the stored
 * data with demo data whose first server is the real test server, the editor pictures follow, and
 * then a release is started whose script waits until this process creates a file. That makes the
 * running state last as long as the picture needs.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeployTarget } from '@kelvaron/shared'
import { demoDeployStore } from '../apps/desktop/renderer/src/app/demo-deploy.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import type { TestServer } from '../apps/desktop/test/support/ssh-server.ts'
import { shootDeployEditor } from './shot-deploy-editor.ts'

/** Takes a picture in every look. */
type Shoot = (name: string) => Promise<void>

/**
 * Stays in the loop until a file `go` appears in its working folder, then prints an error and
 * exits with 1, which makes the step fail.
 */
const MIGRATION = `echo ' order-api  stopped'
echo '14:31:52 INFO  loading 214 routes'
while [ ! -e go ]; do sleep 0.2; done
echo 'Error: listen EADDRINUSE: address already in use 0.0.0.0:8080'
echo ' order-api  exited, code 1'
exit 1`

/** The centre at rest, with what opens over it, and then a real run that stops at a question and is given up. */
export async function shootDeploy(main: AppWindow, server: TestServer, shoot: Shoot): Promise<void> {
  await main.click('[data-view="deploy"]')
  await shoot('deploy-empty')
  await fillCentre(main, server)
  await shoot('deploy-ready')
  await main.click('回滚到上一版')
  await shoot('deploy-rollback')
  await main.press('Escape')

  // Drops its own configuration at the end, so the steps below meet the one from `fillCentre`
  // first again.
  await shootDeployEditor(main, server, shoot)

  await main.click('.hero [title="编辑"]')
  await main.click('管理')
  await shoot('deploy-servers')
  await main.click('新建服务器')
  await shoot('deploy-server')
  await main.click('返回')
  await main.click('返回')
  await main.click('返回')

  await main.click('一键发布')
  await main.click('确认发布')
  // This is the last line before the script starts to wait, so the log stands still for the
  // picture.
  await main.until(() => document.querySelector('.log')?.textContent.includes('214 routes'))
  await shoot('deploy-running')
  // Lets the script go on; it looks every 0.2 seconds, fails, and the run stops at the question.
  writeFileSync(join(server.home, 'go'), '')
  await main.until(() => document.querySelector('.question') !== null)
  await shoot('deploy-question')
  await main.click('中止发布')
  await main.until(() => document.querySelector('.run .badge--fail') !== null)
  await shoot('deploy-failed')
}

/** The chosen configuration belongs to the real server, and its commands do no harm. */
async function fillCentre(main: AppWindow, server: TestServer): Promise<void> {
  writeFileSync(join(server.home, 'migrate.sh'), MIGRATION)
  // The store keeps the password only in encrypted form, and the encryption is reached through the
  // page.
  const { data } = await main.evaluate((password) => window.kelvaron.safeEncrypt(password), server.password)
  const [login, ...servers] = demoDeployStore.servers
  const [chosen, ...targets] = demoDeployStore.targets
  const commands: Readonly<Record<string, readonly string[]>> = { restart: ['cd ~', 'bash migrate.sh'], upload: [] }
  // Each step keeps its name but becomes a custom one with commands from here: a restart runs the
  // script, an upload runs nothing, and any other kind runs `uptime`. The empty list for uploads
  // is not replaced, because `??` only steps in for null and undefined.
  const steps = chosen?.steps.map((step) => ({ ...step, kind: 'custom', commands: commands[step.kind] ?? ['uptime'] }))
  const own: DeployTarget | undefined = chosen && { ...chosen, source: 'none', steps: steps as DeployTarget['steps'] }
  // Only the first server and the first configuration are changed. The spread keeps the server's
  // id, so whatever refers to it still finds it.
  const store = {
    servers: [{ ...login, host: '127.0.0.1', port: server.port, sshPasswordEnc: data }, ...servers],
    targets: [own, ...targets],
    versions: demoDeployStore.versions,
  }
  await main.evaluate((text) => localStorage.setItem('kelvaron-deploy-v1', text), JSON.stringify(store))
  await main.reload()
  await main.click('[data-view="deploy"]')
  await main.until(() => document.querySelector('.version') !== null)
}
