import { build } from './build.ts'

/** One number, measured beside the bare thing that Pelora can't be faster than, in the same run. */
interface Measurement {
  readonly name: string
  readonly unit: string
  measure(): Promise<{ readonly pelora: number; readonly bare: number }>
}

const measurements: readonly Measurement[] = []

export async function run(): Promise<void> {
  if (!(await build())) process.exit(1)
  for (const { name, unit, measure } of measurements) {
    const { pelora, bare } = await measure()
    console.log(`${name}: ${pelora.toFixed(1)} ${unit} (bare: ${bare.toFixed(1)} ${unit})`)
  }
}
