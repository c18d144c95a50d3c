/** Columns that a character takes on screen. */
function width(char) {
  return /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]|[\u{1f300}-\u{1faff}]/u.test(
    char,
  )
    ? 2
    : 1
}

export function wrap(text, cols) {
  const lines = []
  let line = ''
  let used = 0
  for (const char of text) {
    const size = width(char)
    if (used + size > cols) {
      lines.push(line)
      line = ''
      used = 0
    }
    line += char
    used += size
  }
  return [...lines, line]
}

/** With blanks up to the last column. */
export function fill(text, cols) {
  const used = [...text].reduce((sum, char) => sum + width(char), 0)
  return text + ' '.repeat(Math.max(0, cols - used))
}

/** One entry for each column; the second half of a wide character is empty. */
function cells(line, cols) {
  const row = []
  for (const char of line) {
    if (row.length + width(char) > cols) break
    row.push(char)
    if (width(char) === 2) row.push('')
  }
  while (row.length < cols) row.push(' ')
  return row
}

/** Draws on the alternate screen and, like the real ones, skips every cell that already holds the right letter. */
export class FullScreen {
  #old = []

  constructor(out) {
    this.out = out
    out.write('\x1b[?1049h\x1b[2J\x1b[H')
  }

  paint(history, live) {
    const { columns: cols, rows } = this.out
    const above = history.slice(-Math.max(0, rows - live.length))
    const blank = Array(Math.max(0, rows - live.length - above.length)).fill('')
    const screen = [...above, ...blank, ...live].slice(-rows).map((line) => cells(line, cols))
    let drawing = ''
    screen.forEach((row, y) => {
      const old = this.#old[y] ?? []
      let skipped = true
      row.forEach((cell, x) => {
        const same = cell === old[x] && (cell !== '' || row[x - 1] === old[x - 1])
        if (same) skipped = true
        else if (cell !== '') {
          drawing += skipped ? `\x1b[${y + 1};${x + 1}H${cell}` : cell
          skipped = false
        }
      })
    })
    this.#old = screen
    if (drawing) this.out.write(`\x1b[?2026h\x1b[?25l${drawing}\x1b[?25h\x1b[?2026l`)
  }

  resized() {
    this.#old = []
    this.out.write('\x1b[2J')
  }

  close() {
    this.out.write('\x1b[?1049l')
  }
}

/** Prints what is finished once, into the scrollback, and redraws only the part below it. */
export class Inline {
  #printed = 0
  #live = []

  constructor(out) {
    this.out = out
  }

  paint(history, live) {
    const fresh = history.slice(this.#printed)
    if (fresh.length === 0 && live.join('\n') === this.#live.join('\n')) return
    const up = this.#live.length - 1
    const erase = this.#live.length ? `\r${up > 0 ? `\x1b[${up}A` : ''}\x1b[J` : ''
    this.#printed = history.length
    this.#live = live.slice(-this.out.rows)
    this.out.write(`\x1b[?2026h${erase}${[...fresh, ...this.#live].join('\r\n')}\x1b[?2026l`)
  }

  /** Everything is printed again after a resize, old completion markers included. */
  resized() {
    this.#printed = 0
    this.#live = []
    this.out.write('\x1b[2J\x1b[3J\x1b[H')
  }

  close() {
    this.out.write('\r\n')
  }
}
