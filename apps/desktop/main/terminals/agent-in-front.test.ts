import { expect, test } from 'vitest'
import { judgeGroup } from './agent-in-front.ts'

test.each([
  ['claude', 'claude'],
  ['codex', 'node /usr/local/bin/codex'],
  ['gemini', 'node --max-old-space-size=8192 /usr/lib/node_modules/@google/gemini-cli/dist/index.js'],
  ['kimi', '/home/me/.local/share/uv/tools/kimi-cli/bin/python /home/me/.local/bin/kimi'],
  ['codex', 'npm exec @openai/codex | sh -c codex | node /home/me/.npm/_npx/0a/node_modules/.bin/codex'],
  ['claude', 'bash ./start-work | claude --continue'],
  ['yes', '/usr/bin/python3 /usr/bin/aider --dark', 'aider --dark'],
  ['yes', '/bin/bash /home/me/bin/ai | aider', 'ai'],
  ['yes', 'python /usr/bin/aider', 'cd shop && HTTPS_PROXY=http://127.0.0.1:7890 aider'],
  ['kimi', '/bin/bash /home/me/bin/ai | kimi-code', 'ai'],
  ['no', '/usr/bin/python3 /usr/bin/aider --dark', 'claude'],
  ['no', '-bash', 'bash'],
  ['no', 'less claude'],
  ['no', 'node /home/me/gemini/server.js', 'node worker.js'],
  ['unknown', 'docker exec -it work claude', 'docker exec -it work claude'],
  ['unknown', 'tmux attach'],
])('%s: %s', (answer, group, startCommand = '') => {
  const commands = group.split(' | ').map((command) => command.split(' '))
  expect(judgeGroup(commands, startCommand)).toBe(answer)
})
