import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { BrowserProcess } from './browser-process.ts'

test.runIf(process.platform === 'linux')(
  'a profile is found again whoever has the id of its last browser',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'browser-'))
    const profileFolder = join(folder, 'profile')
    mkdirSync(profileFolder)
    // this process is no browser
    symlinkSync(`${hostname()}-${process.pid}`, join(profileFolder, 'SingletonLock'))
    const program = join(folder, 'browser')
    writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${folder}/flags'\n`, { mode: 0o755 })
    const browser = await BrowserProcess.start({ program, profileFolder, headless: true })
    await browser.ended
    expect(readFileSync(join(folder, 'flags'), 'utf8').split('\n')).toContain(`--user-data-dir=${profileFolder}`)
    rmSync(folder, { recursive: true })
  },
)
