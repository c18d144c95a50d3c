import { readdir, readFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import type { DeployTarget } from '@kelvaron/shared'

const DEPTH = 8
const FILE_LIMIT = 3000
const LENGTH = 1500
const BEFORE = 600
const BEHIND = 900
const SKIPPED = new Set(['node_modules', 'target', 'dist', 'build', 'out', 'release', 'releases'])
const SOURCE = /\.(?:java|kt|ts|js|py|go)$/i
const ROUTE = /@(?:Get|Post|Request)?Mapping|app\.(?:get|post)|@app\.|@router\.|func .*Handle/i

/** How the project's sources answer the health address: what the right answer looks like. Empty when that isn't found. */
export async function extractHealthExpectation(
  { localArtifactDir: root }: Pick<DeployTarget, 'localArtifactDir'>,
  healthCommand: string,
): Promise<string> {
  const path = /https?:\/\/[^\s"'/]+(\/[^\s"']+)/.exec(healthCommand)?.[1]
  if (!root || !path) return ''
  const name = path.split('/').findLast(Boolean)?.toLowerCase() ?? path
  let best = { score: -1, text: '' }
  for await (const file of sourcesIn(root)) {
    const source = await readFile(file, 'utf8').catch(() => '')
    const at = source.indexOf(path)
    if (at < 0) continue
    const start = source.lastIndexOf('\n', Math.max(0, at - BEFORE)) + 1
    const excerpt = source.slice(at < BEFORE ? 0 : start, at + BEHIND).trim()
    const score =
      (file.toLowerCase().slice(root.length).split(/[/\\]/).at(-1)!.includes(name) ? 2 : 0) +
      (ROUTE.test(excerpt) ? 1 : 0)
    if (score > best.score) best = { score, text: `// ${relative(root, file)}\n${excerpt}` }
  }
  return best.text.slice(0, LENGTH)
}

async function* sourcesIn(root: string): AsyncGenerator<string> {
  let count = 0
  const folders = [{ folder: root, depth: 0 }]
  for (let next = folders.pop(); next && count <= FILE_LIMIT; next = folders.pop()) {
    const { folder, depth } = next
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.name.startsWith('.') || SKIPPED.has(entry.name)) continue
      if (entry.isDirectory() && depth < DEPTH) folders.push({ folder: join(folder, entry.name), depth: depth + 1 })
      if (!entry.isFile() || !SOURCE.test(entry.name)) continue
      count += 1
      yield join(folder, entry.name)
    }
  }
}
