import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { randomTail } from '@kelvaron/shared'
import { plainShell } from '../apps/desktop/test/support/plain-shell.ts'
import { TestServer } from '../apps/desktop/test/support/ssh-server.ts'

/** A server of one's own to publish to, and something to publish. Logins reach it without touching `known_hosts`. */
export async function startTrialServer(env: NodeJS.ProcessEnv): Promise<{ tell(): void; close(): Promise<void> }> {
  // whoever else works on this machine can reach the port too
  const server = await TestServer.start({ password: randomTail(8), rc: String.raw`PS1='[demo@trial \W]\$ '` })
  Object.assign(env, plainShell(env.HOME ?? '', [server.clientFolder(), env.PATH].join(delimiter)))
  const site = join(server.home, 'www')
  const project = join(env.HOME ?? '', 'sample-site')
  for (const folder of [site, join(project, 'dist')]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(site, 'index.html'), '<h1>The old site</h1>\n')
  writeFileSync(join(project, 'dist/index.html'), '<h1>The new site</h1>\n')
  return {
    tell() {
      console.log(`To publish: project ${project}`)
      console.log(
        `  server 127.0.0.1, port ${server.port}, user demo, password ${server.password}, its site is in ~/www`,
      )
    },
    close: () => server.close(),
  }
}
