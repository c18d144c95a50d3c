import { expect, test } from 'vitest'
import { folderOfAgent, goingOn, isResumeStyleCommand, toBareCommand, withSwitch } from './agent-command.ts'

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
  ['cd app && claude -c || claude', 'cd app && claude'],
  ['claude -c && echo bye', 'claude && echo bye'],
  ['A=1 claude -c', 'A=1 claude'],
  ['export A=1 B="2 3"; claude -c', 'export A=1 B="2 3"; claude'],
  ["$env:A='1'; & claude -c", "$env:A='1'; & claude"],
  ['vim -c set', 'vim -c set'],
])('%s without its old conversation is %s', (command, bare) => {
  expect(toBareCommand(command)).toBe(bare)
})

test.each([
  ['claude "fix the tests"', 'claude', 'claude --resume 1b2c'],
  ['claude --yolo fix --model opus "it"', 'claude --yolo --model opus', 'claude --resume 1b2c --yolo --model opus'],
  [
    'claude --add-dir ../a "../b c" -c "go on"',
    'claude --add-dir ../a "../b c" -c',
    'claude --resume 1b2c --add-dir ../a "../b c"',
  ],
  ['claude --append-system-prompt "$(cat "a b")" <task.md', 'claude --append-system-prompt "$(cat "a b")"', undefined],
  ['claude -c || claude "begin"', 'claude -c', 'claude --resume 1b2c'],
  ['& "C:\\my bin\\claude.exe" -p "fix it"', '& "C:\\my bin\\claude.exe"', '& "C:\\my bin\\claude.exe" --resume 1b2c'],
  ['codex resume --last -m o3 "go on"', 'codex resume --last -m o3', 'codex resume 1b2c -m o3'],
  ['codex resume 0199-ab "go on"', 'codex resume 0199-ab', 'codex resume 1b2c'],
  ['codex exec -s read-only --image a.png "what is it"', 'codex -s read-only', 'codex resume 1b2c -s read-only'],
  ['gemini --yolo -i "fix it"', 'gemini --yolo', 'gemini --resume 1b2c --yolo'],
  ['gemini --prompt-interactive="fix it" -m pro fix', 'gemini -m pro', 'gemini --resume 1b2c -m pro'],
  ['kimi -m k3 -p "fix it"', 'kimi -m k3', 'kimi --resume 1b2c -m k3'],
  ['opencode run "fix it"', 'opencode', 'opencode'],
  ['A=1 claude "fix it"', 'A=1 claude', 'A=1 claude --resume 1b2c'],
  ['cd app && claude "fix it"', 'cd app && claude', 'cd app && claude --resume 1b2c'],
  ['npm run dev', 'npm run dev', 'npm run dev'],
])('%s that starts again unasked says nothing', (command, silent, continued = expect.any(String)) => {
  expect(goingOn(command, undefined)).toBe(silent)
  expect(goingOn(command, '1b2c')).toEqual(continued)
})

test.each([
  ['claude -c', '/srv'],
  ['nvm use 20; cd "my app" && claude -c', '/srv/my app'],
  ['cd ~/app && claude -c', '/home/lin/app'],
])('the agent of %s works in %s', (command, folder) => {
  expect(folderOfAgent(command, '/srv', '/home/lin')).toBe(folder)
})

test('only codex resumes with a sub-command', () => {
  expect(isResumeStyleCommand('codex resume')).toBe(true)
  expect(isResumeStyleCommand('codex -c model=o3')).toBe(false)
  expect(isResumeStyleCommand('claude --model opus -C')).toBe(true)
  expect(isResumeStyleCommand('claude -p "hello"')).toBe(false)
  expect(isResumeStyleCommand('claude "say -c"; vim -c set')).toBe(false)
})

test.each([
  ['codex resume  "a  b"', 'codex -x resume  "a  b"'],
  ['codex', 'codex -x'],
  ['A=1 codex || codex', 'A=1 codex -x || codex -x'],
  ['claude -c 2>log || claude; exit', 'claude -x -c 2>log || claude -x; exit'],
  ['& "C:\\my bin\\claude.exe"', '& "C:\\my bin\\claude.exe" -x'],
  ['claude "codex" && codex', 'claude -x "codex" && codex'],
])('%s with a switch wherever it starts its agent is %s', (command, expected) => {
  expect(withSwitch(command, '-x')).toBe(expected)
})
