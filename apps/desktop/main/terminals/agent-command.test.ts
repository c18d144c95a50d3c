import { cliKeyFromCommand, commandWithoutKeys, keyHider, missingKeyText, withSwitch } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { isResumeStyleCommand, toBareCommand, withConversation } from './agent-command.ts'

test.each([
  ['claude -c', 'claude'],
  ['claude.cmd', 'claude'],
  ['& "C:\\Program Files\\Claude\\claude.exe" --resume', 'claude'],
  ['/usr/local/bin/codex resume', 'codex'],
  ['npx claude', undefined],
  ['', undefined],
])('%s starts %s', (command, cli) => {
  expect(cliKeyFromCommand(command)).toBe(cli)
})

test.each([
  ['claude -c', 'claude'],
  ['claude -c --model opus', 'claude --model opus'],
  ['claude -c "fix the  login bug"', 'claude "fix the  login bug"'],
  ['claude --settings "/a b/s.json" --resume 1b2c', 'claude --settings "/a b/s.json"'],
  ['claude -r 1b2c "go on"', 'claude "go on"'],
  ['gemini --resume 3 -p "say -c"', 'gemini -p "say -c"'],
  ['kimi --yolo -c', 'kimi --yolo'],
  ['codex resume', 'codex'],
  ['codex resume --last --model o3', 'codex --model o3'],
  ['codex resume --last "fix it"', 'codex "fix it"'],
  ['codex resume 0199-ab --yolo', 'codex --yolo'],
  ['& "C:\\bin\\claude.exe" -c', '& "C:\\bin\\claude.exe"'],
  ['& "C:\\my bin\\claude.exe" -c; exit', '& "C:\\my bin\\claude.exe"; exit'],
  ['claude -c || claude', 'claude'],
  ['claude -c || claude --model opus', 'claude --model opus'],
  ['claude -c && echo bye', 'claude && echo bye'],
  ['vim -c set', 'vim -c set'],
])('%s without its old conversation is %s', (command, bare) => {
  expect(toBareCommand(command, cliKeyFromCommand(command))).toBe(bare)
})

test.each([
  ['claude --settings "/a b/s.json" -c', 'claude --resume 1b2c --settings "/a b/s.json"'],
  ['codex resume --last --yolo', 'codex resume 1b2c --yolo'],
  ['vim -c set', 'vim -c set'],
])('%s with a certain conversation is %s', (command, expected) => {
  expect(withConversation(command, '1b2c')).toBe(expected)
})

test('only codex resumes with a sub-command', () => {
  expect(isResumeStyleCommand('codex resume')).toBe(true)
  expect(isResumeStyleCommand('codex -c model=o3')).toBe(false)
  expect(isResumeStyleCommand('claude --model opus -C')).toBe(true)
  expect(isResumeStyleCommand('claude -p "hello"')).toBe(false)
  expect(isResumeStyleCommand('claude "say -c"; vim -c set')).toBe(false)
})

test('a switch goes right behind the program and leaves the rest alone', () => {
  expect(withSwitch('codex resume  "a  b"', '--no-daemon')).toBe('codex --no-daemon resume  "a  b"')
  expect(withSwitch('codex', '--no-daemon')).toBe('codex --no-daemon')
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
