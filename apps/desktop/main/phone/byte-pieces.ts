/** Older relays cut the connection at a text message above 8 KB. */
export const WS_SAFE_TEXT_BYTES = 6000

/** The longest UTF-8 form of one unit of a text. */
const MOST_BYTES_OF_UNIT = 3

/** Cuts a text into pieces that such a relay takes, never through a character. */
export function splitByBytes(text: string): string[] {
  if (text.length * MOST_BYTES_OF_UNIT <= WS_SAFE_TEXT_BYTES) return text ? [text] : []
  const bytes = Buffer.from(text)
  const pieces: string[] = []
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    end = Math.min(start + WS_SAFE_TEXT_BYTES, bytes.length)
    while (end < bytes.length && isInsideCharacter(bytes[end]!)) end--
    pieces.push(bytes.toString('utf8', start, end))
  }
  return pieces
}

function isInsideCharacter(byte: number): boolean {
  return (byte & 0b1100_0000) === 0b1000_0000
}
