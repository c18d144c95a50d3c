import { type FileHandle, open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Clock, steadyClock } from '../kit/clock.ts'

/** A transcript that only grows leaves its folder as it was. */
const CACHE_TTL_MS = 60_000

/** Conversations have up to hundreds of megabytes; both ends tell enough. */
const HEAD_BYTES = 384 * 1024
const TAIL_BYTES = 128 * 1024
/** Mostly it stands in the first lines. */
const FIRST_LOOK_BYTES = 16 * 1024

/** What a coding agent writes for answers that no model gave. */
const NO_MODEL = '<synthetic>'

export interface Span {
  readonly first: number
  readonly last: number
}

/** One conversation of Claude Code. */
export interface Transcript extends Span {
  /** Empty while no model has answered. */
  readonly model: string
}

interface Folder {
  readonly readAt: number
  readonly changedAt: number
  readonly transcripts: Promise<readonly Transcript[]>
}

/** When Claude Code worked in a folder, and with which model, by its own transcripts. They are only read. */
export class TranscriptFolders {
  readonly #root: string
  readonly #clock: Clock
  readonly #folders = new Map<string, Folder>()

  constructor(home: string, clock: Clock = steadyClock) {
    this.#root = join(home, '.claude', 'projects')
    this.#clock = clock
  }

  /** Empty for a folder in which it never worked here. */
  async of(cwd: string): Promise<readonly Transcript[]> {
    const path = join(this.#root, cwd.replace(/[^A-Za-z0-9]/g, '-'))
    const changedAt = (await stat(path).catch(() => undefined))?.mtimeMs
    if (!cwd || changedAt === undefined) return []
    const known = this.#folders.get(path)
    if (known?.changedAt === changedAt && this.#clock.now() - known.readAt < CACHE_TTL_MS) return known.transcripts
    const transcripts = readFolder(path)
    this.#folders.set(path, { readAt: this.#clock.now(), changedAt, transcripts })
    return transcripts
  }
}

/** How long both lasted at the same time; 0 or less: never. */
export function overlapOf(a: Span, b: Span): number {
  return Math.min(a.last, b.last) - Math.max(a.first, b.first)
}

async function readFolder(folder: string): Promise<readonly Transcript[]> {
  const names = await readdir(folder).catch(() => [])
  const transcripts: Transcript[] = []
  for (const name of names.filter((name) => name.endsWith('.jsonl'))) {
    const transcript = await readTranscript(join(folder, name)).catch(() => undefined)
    if (transcript?.first && transcript.last) transcripts.push(transcript)
  }
  return transcripts
}

async function readTranscript(path: string): Promise<Transcript> {
  const file = await open(path)
  try {
    const { size, birthtimeMs, mtimeMs } = await file.stat()
    let head = await readPiece(file, 0, Math.min(size, FIRST_LOOK_BYTES))
    if (size > FIRST_LOOK_BYTES && !(firstModel(head) && timesOf(head).length > 0)) {
      head = await readPiece(file, 0, Math.min(size, HEAD_BYTES))
    }
    const tailLength = Math.min(size, TAIL_BYTES)
    const tail = await readPiece(file, size - tailLength, tailLength)
    const [first = birthtimeMs] = timesOf(head)
    return { first, last: timesOf(tail).at(-1) ?? mtimeMs, model: firstModel(head) || firstModel(tail) }
  } finally {
    await file.close()
  }
}

async function readPiece(file: FileHandle, start: number, length: number): Promise<string> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, start)
  return buffer.toString('utf8', 0, bytesRead)
}

/** NaN for one that can't be read. */
function timesOf(text: string): number[] {
  return Array.from(text.matchAll(/"timestamp":"([^"]+)"/g), (match) => Date.parse(match[1]!))
}

function firstModel(text: string): string {
  const models = Array.from(text.matchAll(/"model":"([^"]+)"/g), (match) => match[1]!)
  return models.find((model) => model !== NO_MODEL) ?? ''
}
