import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { keptNames } from './kept-names.ts'

test.each([
  ['a plain site', {}, ['node_modules']],
  ['one with tools', { 'gulpfile.js': "'node_modules/**'", 'package.json': '{"main":"gone.js"}' }, ['node_modules']],
  ['a site that takes its fonts from there', { 'css/site.css': "@import '../node_modules/font/a.css'" }, []],
  ['a program with a start page', { 'server.js': 'listen()' }, []],
  ['a program that also needs Python', { 'server.js': 'listen()', 'venv/pyvenv.cfg': 'home = /here' }, ['venv']],
])('the packages beside %s stay here only if nothing on the server needs them', (_name, files, kept) => {
  const site = mkdtempSync(join(tmpdir(), 'site-'))
  for (const [name, text] of Object.entries({ 'index.html': '<p>', 'node_modules/a/index.js': '', ...files })) {
    mkdirSync(dirname(join(site, name)), { recursive: true })
    writeFileSync(join(site, name), text)
  }
  expect(keptNames(site)).toEqual(kept)
  rmSync(site, { recursive: true })
})
