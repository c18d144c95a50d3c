import { type FileHandle, open } from 'node:fs/promises'
import type { Transcript } from '../conversations.ts'

/** Conversations have up to hundreds of megabytes; both ends tell enough. */
const HEAD_BYTES = 384 * 1024
const TAIL_BYTES = 128 * 1024
/** Mostly it stands in the first lines. */
const FIRST_LOOK_BYTES = 16 * 1024

/** What Claude Code writes for answers that no model gave. */
export const NO_MODEL = '<synthetic>'

export async function readTranscript(path: string): Promise<Transcript> {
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
