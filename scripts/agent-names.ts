import { globSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { AGENTS } from '../packages/shared/src/agents/agents.ts'

/** Each coding agent is at home in a folder of `agents/`. Whoever else names one means something else. */
const MEANS_SOMETHING_ELSE: Readonly<Record<string, string>> = {
  'apps/desktop/main/providers/cc-switch-': 'the table of another tool',
  'packages/shared/src/providers.ts': 'the table of another tool',
  'apps/desktop/renderer/src/providers/provider-logo.ts': 'companies',
  'apps/desktop/renderer/src/app/demo-': 'samples',
  'apps/desktop/main/main.ts': 'an agent that starts Pelora only to leave its report',
}

const NAMES = AGENTS.map(({ key }) => key).join('|')
/** In quotes, also with more of a command behind it, as a field, or as the home that is imported. */
const NAMED = new RegExp(`['"](?:${NAMES})(?=['" ])|(?<=[\\w\\])]\\??\\.)(?:${NAMES})\\b|/agents/(?:${NAMES})/`)

/** Places that treat one agent differently without asking its home, one line each. */
export function findAgentNames(root: string): string[] {
  const files = globSync('{apps,packages}/**/*.{ts,tsx}', {
    cwd: root,
    exclude: (name) => name === 'node_modules' || name === 'dist' || name === 'test' || name === 'agents',
  })
  return files
    .map((file) => file.split(sep).join('/'))
    .filter(
      (file) => !file.includes('.test') && !Object.keys(MEANS_SOMETHING_ELSE).some((known) => file.startsWith(known)),
    )
    .flatMap((file) =>
      readFileSync(join(root, file), 'utf8')
        .split('\n')
        .flatMap((line, row) => (NAMED.test(line) ? [`${file}:${row + 1}: names an agent: ask agents/ instead`] : [])),
    )
}
