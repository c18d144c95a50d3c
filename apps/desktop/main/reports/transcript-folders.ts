import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { CliKind } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { Transcript, Transcripts } from '../agents/conversations.ts'
import type { Places } from '../agents/places.ts'
import { steadyNow } from '../kit/clock.ts'

/** A transcript that only grows leaves its folder as it was. */
const CACHE_TTL_MS = 60_000

interface Folder {
  readonly readAt: number
  readonly changedAt: number
  readonly transcripts: Promise<readonly Transcript[]>
}

/** When an agent worked in a folder, and with which model, by its own transcripts. They are only read. */
export class TranscriptFolders {
  readonly #places: Places
  readonly #folders = new Map<string, Folder>()

  constructor(places: Places) {
    this.#places = places
  }

  /** Empty for a folder in which it never worked here; nothing for an agent whose transcripts tell neither. */
  async of(cli: CliKind, cwd: string): Promise<readonly Transcript[] | undefined> {
    const { transcripts: kept } = AGENT_OF[cli].conversations
    if (!kept) return undefined
    const path = kept.folder(cwd, this.#places)
    const changedAt = (await stat(path).catch(() => undefined))?.mtimeMs
    if (!cwd || changedAt === undefined) return []
    const known = this.#folders.get(path)
    if (known?.changedAt === changedAt && steadyNow() - known.readAt < CACHE_TTL_MS) return known.transcripts
    const transcripts = readFolder(path, kept)
    this.#folders.set(path, { readAt: steadyNow(), changedAt, transcripts })
    return transcripts
  }
}

async function readFolder(folder: string, { read }: Transcripts): Promise<readonly Transcript[]> {
  const names = await readdir(folder).catch(() => [])
  const transcripts: Transcript[] = []
  for (const name of names.filter((name) => name.endsWith('.jsonl'))) {
    const transcript = await read(join(folder, name)).catch(() => undefined)
    if (transcript?.first && transcript.last) transcripts.push(transcript)
  }
  return transcripts
}
