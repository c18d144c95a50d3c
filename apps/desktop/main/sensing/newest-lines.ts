/** Text, line ends, tabs and colours: whatever else a program sends may reach lines that were there before. */
const MORE_THAN_LINES = /\x1b(?!\[[\d;:]*m)|[\x00-\x08\x0b\x0c\x0e-\x1a\x1c-\x1f\x7f-\x9f]/

const WITHOUT_COLOUR = '\x1b[m'

/**
 * What is left to draw of a piece of output when only its newest `count` lines can still be seen afterwards. Builds and
 * logs print much more than that at once.
 */
export function newestLines(output: string, count: number): string {
  let start = output.length
  for (let lines = 0; lines <= count; lines++) {
    start = output.lastIndexOf('\n', start - 1)
    if (start <= 0) return output
  }
  return MORE_THAN_LINES.test(output) ? output : WITHOUT_COLOUR + output.slice(start + 1)
}
