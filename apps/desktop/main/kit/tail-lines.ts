import { open } from 'node:fs/promises'

/** The lines at a file's end, newest first, without blank ones and without one that the cut has halved. */
export async function readTailLines(file: string, maxBytes: number): Promise<string[]> {
  await using handle = await open(file)
  const { size } = await handle.stat()
  const start = Math.max(0, size - maxBytes)
  const bytes = Buffer.alloc(size - start)
  const { bytesRead } = await handle.read(bytes, 0, bytes.length, start)
  const lines = bytes.toString('utf8', 0, bytesRead).split('\n')
  if (start > 0) lines.shift()
  return lines
    .map((line) => line.trim())
    .filter((line) => line !== '')
    .reverse()
}

/** A file's first line, unless it is longer than `maxBytes`. */
export async function readFirstLine(file: string, maxBytes: number): Promise<string | undefined> {
  await using handle = await open(file)
  const chunk = Buffer.alloc(8192)
  let text = Buffer.alloc(0)
  while (text.length < maxBytes) {
    const { bytesRead } = await handle.read(chunk, 0, chunk.length, text.length)
    if (bytesRead === 0) return text.toString('utf8')
    text = Buffer.concat([text, chunk.subarray(0, bytesRead)])
    const end = text.indexOf('\n')
    if (end >= 0) return text.toString('utf8', 0, end)
  }
  return undefined
}
