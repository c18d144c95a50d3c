export interface BackgroundImageEntry {
  readonly id: string
  /** A picture reference: a data URL, or the path of a picture that comes with the pages. */
  readonly dataUrl: string
}

export const DEFAULT_WALLPAPERS: readonly BackgroundImageEntry[] = Array.from({ length: 8 }, (_, index) => ({
  id: `default-bg-0${index + 1}`,
  dataUrl: `./wallpapers/bg-0${index + 1}.jpg`,
}))

/** Wide enough for a window on a large screen, small enough to be kept as a setting. */
const WIDEST_PICTURE = 1920

function downscaledSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, WIDEST_PICTURE / width)
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}

/** A picked picture as a JPEG data URL. */
export async function downscaleImage(file: Blob): Promise<string> {
  const address = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode().catch(() => {
      throw new Error('图片解码失败')
    })
    const canvas = document.createElement('canvas')
    const size = downscaledSize(picture.naturalWidth, picture.naturalHeight)
    canvas.width = size.width
    canvas.height = size.height
    const surface = canvas.getContext('2d')
    if (!surface) throw new Error('canvas 不可用')
    surface.drawImage(picture, 0, 0, size.width, size.height)
    return canvas.toDataURL('image/jpeg', 0.82)
  } finally {
    URL.revokeObjectURL(address)
  }
}
