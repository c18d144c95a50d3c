/*
 * Publishes a version as one multipart form over a plain Node request. The file is read twice:
 * first for its hash, which stands in the form ahead of the bytes, then piece by piece for
 * sending. The form's text is built in full beforehand, because the total length has to be
 * announced in the headers. `post` pulls the pieces through a pipeline and returns the cloud's
 * status and text, which `uploadVersion` turns into a result.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { basename } from 'node:path'
import { text as textOf } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import {
  type AnswerOf,
  appVersionRecord,
  filledText,
  MINUTE_MS,
  readJson,
  record,
  type VersionUpload,
} from '@kelvaron/shared'
import { netErrText } from '../cloud/cloud-auth.ts'
import { type CloudAccess, cloudUrl } from '../cloud/cloud-request.ts'
import { sha256Of } from './fetch-package.ts'

const UPLOAD_TIMEOUT_MS = 30 * MINUTE_MS
const PIECE_BYTES = 1024 * 1024

const refusal = record({ error: filledText })

/** Publishes a package. It has 100 MB and more, so it goes out in pieces, at the pace of the network. */
export async function uploadVersion(
  access: CloudAccess,
  upload: VersionUpload,
  onProgress: (pct: number) => void,
): Promise<AnswerOf<'updateUpload'>> {
  const { filePath } = upload
  const stats = await stat(filePath).catch(() => undefined)
  if (!stats?.isFile()) return { ok: false, error: '文件不存在' }

  // The half hour starts here, so the time spent on the hash counts as well.
  const signal = AbortSignal.timeout(UPLOAD_TIMEOUT_MS)
  try {
    const url = cloudUrl(access.getCloudApiBase(), '/api/v1/app-versions')
    const boundary = `----kelvaron-upload-${Date.now()}`
    const head = formHead(boundary, upload, await sha256Of(filePath))
    const tail = Buffer.from(`\r\n--${boundary}--\r\n`)
    // Counted in bytes of the finished buffers, not in characters, as notes and file names may
    // hold Chinese text.
    const length = head.length + stats.size + tail.length
    const headers = {
      Authorization: `Bearer ${access.getEffectiveToken()}`,
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': length,
    }

    let sent = 0
    // Lower than any percentage, so 0 is reported too.
    let told = -1
    const body = async function* () {
      for await (const piece of formPieces(head, filePath, stats.size, tail)) {
        yield piece
        // it is asked for the next piece once the connection has taken this one
        sent += piece.length
        // Stops at 99 even when all is sent: 100 is told only after the cloud has answered with
        // success.
        const pct = Math.min(99, Math.round((sent / length) * 100))
        if (pct !== told) onProgress(pct)
        told = pct
      }
    }
    const { status, text } = await post(url, headers, body(), signal)
    if (status < 200 || status > 299) {
      return { ok: false, error: readJson(refusal, text)?.error ?? `HTTP ${status}` }
    }
    onProgress(100)
    const version = readJson(appVersionRecord, text)
    return version ? { ok: true, version } : { ok: false, error: '响应解析失败' }
  } catch (error) {
    // An abort surfaces as an ordinary error; the signal shows that it was the time limit.
    return { ok: false, error: signal.aborted ? '上传超时（30 分钟）' : netErrText(error) }
  }
}

/** Everything before the bytes of the file. */
function formHead(boundary: string, upload: VersionUpload, sha256: string): Buffer {
  const { platform, version, versionCode, force, notes, filePath } = upload
  // Empty notes leave the field out altogether. The other values become text in the form, `force`
  // for example `true` or `false`.
  const fields = { platform, version, versionCode, force, sha256, ...(notes && { notes }) }
  const parts = Object.entries(fields).map(
    ([name, value]) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"\r\n\r\n${value}\r\n`,
  )
  // Quotes and line breaks would break the header, so just these are percent-encoded: `a "1".exe`
  // becomes `a %221%22.exe`.
  const fileName = basename(filePath).replace(/["\r\n]/g, encodeURIComponent)
  const file = `--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="${fileName}"\r\n`
  return Buffer.from(`${parts.join('')}${file}Content-Type: application/octet-stream\r\n\r\n`)
}

async function* formPieces(head: Buffer, filePath: string, size: number, tail: Buffer): AsyncGenerator<Buffer> {
  yield head
  let left = size
  // `left` tells both kinds of change: a file measured at 10 bytes that now gives 12 ends at -2,
  // with the surplus piece held back, and one that gives 8 ends at 2.
  for await (const piece of createReadStream(filePath, { highWaterMark: PIECE_BYTES }) as AsyncIterable<Buffer>) {
    left -= piece.length
    if (left < 0) break
    yield piece
  }
  // the length was announced: one byte more or less would spoil the request
  if (left !== 0) throw new Error('安装包在上传时被改动，请重新上传')
  yield tail
}

/** The cloud may answer before it has everything, with a refusal: that answer counts, not the cut connection after it. */
function post(
  url: string,
  headers: Readonly<Record<string, string | number>>,
  body: AsyncIterable<Buffer>,
  signal: AbortSignal,
): Promise<{ readonly status: number; readonly text: string }> {
  return new Promise((resolve, reject) => {
    const send = url.startsWith('https:') ? httpsRequest : httpRequest
    const request = send(url, { method: 'POST', headers, signal })
    let isAnswered = false
    // Once an answer has begun, errors from sending are expected and ignored; reading the answer
    // then decides the outcome.
    const fail = (error: unknown) => {
      if (!isAnswered) reject(error)
    }
    request.on('error', fail)
    request.once('response', (response) => {
      isAnswered = true
      textOf(response)
        .then((text) => resolve({ status: response.statusCode ?? 0, text }), reject)
        .finally(() => {
          // Ends an upload that is still running after the refusal was read. The error this causes
          // in the pipeline lands in `fail` and is dropped there.
          if (!request.writableFinished) request.destroy()
        })
    })
    pipeline(body, request).catch(fail)
  })
}
