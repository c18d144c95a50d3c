import { readFile } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import type { SchemeAnswer } from '../host.ts'

/**
 * The address of the built pages. It is no file address, so that they may load modules, keep data and use the
 * clipboard; the browser asks us for each file and never looks for such a host.
 */
export const PAGE_ORIGIN = 'https://pelora.invalid'

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

const NOT_FOUND: SchemeAnswer = { status: 404, contentType: 'text/plain', body: new Uint8Array() }

/** Answers a file of the built pages. */
export async function readPageFile(folder: string, url: string): Promise<SchemeAnswer> {
  try {
    const { pathname } = new URL(url)
    const path = join(folder, pathname === '/favicon.ico' ? 'logo.png' : decodeURIComponent(pathname))
    if (!path.startsWith(folder + sep)) return NOT_FOUND
    const contentType = CONTENT_TYPES[extname(path)] ?? 'application/octet-stream'
    return { status: 200, contentType, body: await readFile(path) }
  } catch {
    return NOT_FOUND // no such file, or no proper address
  }
}
