import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { Refusal } from './sections.ts'

/** The fields before the file are a few short texts. */
const MAX_HEAD_BYTES = 1024 * 1024

export interface Upload {
  readonly fields: Readonly<Record<string, string>>
  readonly fileName: string
  readonly size: number
  /** In hexadecimal digits. */
  readonly sha256: string
}

/** Reads a form whose file stands last. The file may be larger than the memory: it goes to `target` as it comes. */
export async function receiveUpload(incoming: IncomingMessage, target: string): Promise<Upload> {
  const boundary = /boundary="?([^";]+)/.exec(incoming.headers['content-type'] ?? '')?.[1]
  if (!boundary) throw new Refusal(400, '表单无法读取')
  const end = Buffer.from(`\r\n--${boundary}--`)
  const fields: Record<string, string> = {}
  const hash = createHash('sha256')
  const file = createWriteStream(target, { mode: 0o600 })
  let fileName: string | undefined
  let size = 0
  // a part begins behind its boundary, and the first one has no line end before that
  let held: Buffer = Buffer.from('\r\n')

  const write = async (data: Buffer) => {
    hash.update(data)
    size += data.length
    if (!file.write(data)) await once(file, 'drain')
  }

  /** Takes whole fields off the front; true once the file begins. */
  const readFields = (): boolean => {
    const start = `\r\n--${boundary}\r\n`
    while (held.indexOf(start) === 0) {
      const headEnd = held.indexOf('\r\n\r\n', start.length)
      if (headEnd < 0) return false
      const head = held.subarray(start.length, headEnd).toString()
      const name = /[; ]name="([^"]*)"/.exec(head)?.[1] ?? ''
      fileName = /filename="([^"]*)"/.exec(head)?.[1]
      if (fileName !== undefined) {
        held = held.subarray(headEnd + 4)
        return true
      }
      const valueEnd = held.indexOf(`\r\n--${boundary}`, headEnd + 4)
      if (valueEnd < 0) return false
      fields[name] = held.subarray(headEnd + 4, valueEnd).toString()
      held = held.subarray(valueEnd)
    }
    return false
  }

  try {
    for await (const chunk of incoming as AsyncIterable<Buffer>) {
      held = Buffer.concat([held, chunk])
      if (fileName === undefined && !readFields()) {
        if (held.length > MAX_HEAD_BYTES) throw new Refusal(400, '表单无法读取')
        continue
      }
      // the end of the form may come cut
      const ready = held.length - end.length - 4
      if (ready <= 0) continue
      await write(held.subarray(0, ready))
      held = held.subarray(ready)
    }
    const last = held.lastIndexOf(end)
    if (fileName === undefined || last < 0) throw new Refusal(400, '上传不完整')
    await write(held.subarray(0, last))
  } finally {
    file.end()
    await once(file, 'close')
  }
  return { fields, fileName, size, sha256: hash.digest('hex') }
}
