/**
 * Compares the app's code ("ours") with the least work that any solution needs ("floor"). Runs them alternately and prints the medians:
 * `<name>: ours <value>, floor <value>, ratio <n>`. Use it in a `*.bench.ts` file, which `npm run bench` finds:
 *
 *     await measure({ name: 'reading a chat of 10,000 messages', ours: () => readChat(file), floor: () => readFile(file), atMost: 3 })
 */
type Limits = {
  /** If the ratio exceeds this, the command fails. Without it, the result is only printed. */
  atMost?: number
  /** The same for values where more is better. */
  atLeast?: number
  unit?: 'ms' | 's' | 'MB' | '%' | 'a second'
}
type Measure = Limits & {
  name: string
  /** Does the work once. Its duration is the result, unless it returns a number in `unit`. */
  ours: () => Promise<number | void> | number | void
  floor: () => Promise<number | void> | number | void
  /** How often each side runs, 9 by default. One more run of each comes first and doesn't count. */
  runs?: number
  /** Returns false for values that should be ignored, for example because the computer was suspended. */
  counts?: (value: number, side: 'ours' | 'floor') => boolean
}

export async function measure({ name, ours, floor, unit = 'ms', runs = 9, counts = () => true, ...limits }: Measure): Promise<void> {
  const values = { ours: [] as number[], floor: [] as number[] }
  for (let run = 0; run <= runs; run++)
    for (const [side, work] of [['ours', ours] as const, ['floor', floor] as const]) {
      const began = performance.now()
      const told = await work()
      const took = performance.now() - began
      const value = told ?? (unit === 's' ? took / 1000 : took)
      if (run > 0 && counts(value, side)) values[side].push(value)
    }
  report({ name, ...values, unit, ...limits })
}

/** Prints one line for values that were measured elsewhere. The command fails if the ratio of the medians exceeds a limit. */
export function report({
  name,
  ours,
  floor,
  unit = 'ms',
  atLeast = 0,
  atMost = Infinity,
}: { name: string; ours: number[]; floor: number[] } & Limits): void {
  if (!ours.length || !floor.length) {
    console.error(`${name}: no run counted, the computer is too busy for it`)
    process.exitCode = 1
    return
  }
  const [mine, least] = [median(ours), median(floor)]
  const ratio = mine === least ? 1 : mine / least
  console.log(`${name}: ours ${written(mine)} ${unit}, floor ${written(least)} ${unit}, ratio ${ratio.toFixed(2)}`)
  if (ratio >= atLeast && ratio <= atMost) return
  console.error(`${name}: the ratio ${ratio < atLeast ? `must be ${atLeast} at least` : `may be ${atMost} at most`}`)
  process.exitCode = 1
}

export function median(values: number[]): number {
  if (!values.length) throw new Error('No run gave a value that counts')
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2
}

const written = (value: number) => (value >= 100 ? value.toFixed(0) : value.toPrecision(3))
