/** What one answer over the relay can carry. */
const MAX_BASE64 = 900_000
/** A first try above this is sent smaller: the phone may be on a slow line. */
const GOOD_BASE64 = 700_000

const DEFAULT_SIDE = 1600
const SMALL_SIDE = 1024

export type MobileAttachmentImage =
  | {
      readonly ok: true
      readonly base64: string
      readonly mime: string
      readonly name: string
      readonly width?: number
      readonly height?: number
      readonly resized: boolean
    }
  | { readonly ok: false; readonly error: string }

interface Picture {
  readonly base64: string
  readonly width: number
  readonly height: number
  readonly resized: boolean
}

/** The longest side that the phone gets. */
export function clampSide(maxSide: number | undefined): number {
  return Math.min(4096, Math.max(320, Math.round(Number(maxSide) || DEFAULT_SIDE)))
}

/** A picture small enough for the relay. Vector pictures and those that can't be decoded go as they are. */
export async function pictureForPhone(
  data: Buffer,
  mime: string,
  name: string,
  maxSide: number,
): Promise<MobileAttachmentImage> {
  if (mime === 'image/svg+xml') return unchanged(data, mime, name, '图片过大，手机端无法预览')
  let picture = await encode(data, maxSide, 72)
  if (!picture) return unchanged(data, mime, name, '图片无法解码（格式不支持或已损坏）')
  if (picture.base64.length > GOOD_BASE64) picture = await encode(data, Math.min(maxSide, SMALL_SIDE), 60)
  if (!picture || picture.base64.length > MAX_BASE64) return { ok: false, error: '图片过大，手机端无法预览' }
  return { ok: true, mime: 'image/jpeg', name, ...picture }
}

function unchanged(data: Buffer, mime: string, name: string, tooBig: string): MobileAttachmentImage {
  const base64 = data.toString('base64')
  return base64.length > MAX_BASE64 ? { ok: false, error: tooBig } : { ok: true, base64, mime, name, resized: false }
}

/** As JPEG, at most `side` pixels long. Nothing when it can't be decoded. */
async function encode(data: Buffer, side: number, quality: number): Promise<Picture | undefined> {
  // loaded at the first picture: start-up doesn't wait for it
  const { default: sharp } = await import('sharp')
  try {
    // photos are often stored lying on their side
    const upright = sharp(data).autoOrient()
    const { autoOrient: own } = await upright.metadata()
    const jpeg = await upright
      .resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true })
      .flatten({ background: '#ffffff' })
      .jpeg({ quality })
      .toBuffer({ resolveWithObject: true })
    const { width, height } = jpeg.info
    return { base64: jpeg.data.toString('base64'), width, height, resized: Math.max(own.width, own.height) > side }
  } catch {
    return undefined
  }
}
