import { expect, test } from 'vitest'
import { cliKeyFromCommand, commandWithoutKeys, keyHider, missingKeyText } from './agent-command.ts'

test.each([
  ['claude -c', 'claude'],
  ['claude.cmd', 'claude'],
  ['& "C:\\Program Files\\Claude\\claude.exe" --resume', 'claude'],
  ['/usr/local/bin/codex resume', 'codex'],
  ['HTTPS_PROXY=http://127.0.0.1:7890 NOTE="a b" claude', 'claude'],
  ['export HTTPS_PROXY=http://127.0.0.1:7890 && claude', 'claude'],
  ['$env:HTTPS_PROXY = "http://127.0.0.1:7890"; claude', 'claude'],
  ['env HTTPS_PROXY=http://127.0.0.1:7890 claude', 'claude'],
  ['cd "my app"; nvm use 20 && codex', 'codex'],
  ['claude && codex', 'claude'],
  ['echo "1; claude" && npm start', undefined],
  ['claude; exit', 'claude'],
  ['npx claude', undefined],
  ['', undefined],
])('%s starts %s', (command, cli) => {
  expect(cliKeyFromCommand(command)).toBe(cli)
})

test.each([
  ['claude --model opus -c', 'claude --model opus -c'],
  [`A_TOKEN='sk 1' API_KEY=sk-2 claude`, 'A_TOKEN=*** API_KEY=*** claude'],
  ['export API_KEY=sk-2; agent --api-key sk-3 --keyboard de', 'export API_KEY=***; agent --api-key *** --keyboard de'],
  ['$env:API_KEY="sk-1"; claude', '$env:API_KEY=***; claude'],
  [`claude --settings '{"env":{"A_TOKEN":"1"}}'`, `claude --settings '{"env":{"A_TOKEN":***}}'`],
  [String.raw`claude --settings "{\"A_TOKEN\":\"a-long-key\"}"`, String.raw`claude --settings "{\"A_TOKEN\":***}"`],
  [
    'X_HEADERS="x: sk-12345678" HTTPS_PROXY=http://me:pw@proxy:1 claude',
    'X_HEADERS="x: sk-***" HTTPS_PROXY=http://***@proxy:1 claude',
  ],
  ['X_HEADERS="Authorization: Bearer abc" claude', 'X_HEADERS="Authorization: ***" claude'],
  [`codex -c 'x.headers={"Authorization"="Bearer a b"}'`, `codex -c 'x.headers={"Authorization"=***}'`],
  [`API_KEY='a b'"c" $env:A_TOKEN = "d"; sshpass -p e ssh f`, 'API_KEY=*** $env:A_TOKEN = ***; sshpass -p *** ssh f'],
  ['MAX_THINKING_TOKENS=31999 API_KEY= claude', 'MAX_THINKING_TOKENS=31999 API_KEY= claude'],
  ['echo "*** server ***"', 'echo "*** server ***"'],
])('%s is told to others as %s', (command, told) => {
  expect(commandWithoutKeys(command)).toBe(told)
  // its shell repeats it
  expect(keyHider(command)(command)).not.toContain('a-long-key')
  // reports and plans that come back are compared by it
  expect(commandWithoutKeys(told)).toBe(told)
  expect(missingKeyText(told) !== undefined).toBe(told !== command)
})
