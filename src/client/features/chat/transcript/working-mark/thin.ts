export type Sample = { t: number; values: readonly number[] }

/**
 * Reduces samples to the fewest whose connecting lines stay within the tolerances of all others. A value without a tolerance isn't
 * compared.
 */
export function thin(samples: readonly Sample[], tolerances: readonly number[]): Sample[] {
  if (samples.length < 3) return [...samples]
  const kept = new Set([0, samples.length - 1])
  const stretches: [number, number][] = [[0, samples.length - 1]]
  for (let stretch = stretches.pop(); stretch; stretch = stretches.pop()) {
    const [from, to] = stretch
    const worst = farthest(samples, from, to, tolerances)
    if (worst === undefined) continue
    kept.add(worst)
    stretches.push([from, worst], [worst, to])
  }
  return samples.filter((_, index) => kept.has(index))
}

// Uses plain loops for speed, because the window's first working mark waits for this.
function farthest(samples: readonly Sample[], from: number, to: number, tolerances: readonly number[]): number | undefined {
  const start = samples[from]
  const end = samples[to]
  const span = end.t - start.t
  let worst: number | undefined
  let distance = 1
  for (let value = 0; value < tolerances.length; value++) {
    const first = start.values[value] ?? 0
    const slope = span ? ((end.values[value] ?? 0) - first) / span : 0
    const tolerance = tolerances[value]
    for (let index = from + 1; index < to; index++) {
      const { t, values } = samples[index]
      const off = Math.abs((values[value] ?? 0) - first - slope * (t - start.t)) / tolerance
      if (off > distance || (off === distance && worst !== undefined && index < worst)) {
        worst = index
        distance = off
      }
    }
  }
  return worst
}
