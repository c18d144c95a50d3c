import { spawn } from 'node:child_process'
import { closeSync } from 'node:fs'
import type { IPty } from '@lydell/node-pty'
import { withOwnHandles } from '../kit/own-handles.ts'
import { openProgramSide } from './paced-writer.ts'

/**
 * `keys`: one by one, as the prompt of a shell and agents do; `hidden`: a whole line that nobody may see, such as a
 * password; `line`: anything else, such as a question in the shell's start files, or nobody reads at all.
 */
export type KeyReading = 'keys' | 'hidden' | 'line'

/** How the program in front of a terminal reads its keyboard now; nothing where the system doesn't tell, as on Windows. */
export async function keyReading(pty: IPty): Promise<KeyReading | undefined> {
  const file = openProgramSide(pty)
  if (file === undefined) return undefined
  return new Promise((resolve) => {
    const child = spawn(...withOwnHandles('stty', ['-a']), { stdio: [file, 'pipe', 'ignore'] })
    closeSync(file)
    let settings = ''
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      settings += text
    })
    child.on('error', () => resolve(undefined))
    child.on('close', () => resolve(readingBy(settings)))
  })
}

function readingBy(settings: string): KeyReading | undefined {
  const [byLines, isEchoed] = ['icanon', 'echo'].map((name) => new RegExp(`\\s(-?)${name}[\\s;]`).exec(settings)?.[1])
  if (byLines === undefined || isEchoed === undefined) return undefined
  if (isEchoed === '') return 'line'
  return byLines === '' ? 'hidden' : 'keys'
}
