import { seededRandom } from '@tesselwick/shared/seeded-random.ts'

// The working mark's animation over time: it breathes for a while, splits into two dots for a moment, and merges again.

/** One step of the animation. `t` is its start in seconds. */
export type MarkStep =
  /** `from` is when the breaths start to count, while the dots are still merging. */
  | { kind: 'breathe'; t: number; from: number; count: number; lastIsDeep: boolean }
  | { kind: 'nod'; t: number; nods: number }
  | { kind: 'split' | 'circle' | 'merge'; t: number }

/** A fixed seed, so that every window shows the same animation. */
const SEED = 11
/** The shortest length of the run in seconds. It is long enough to look random, and short enough to compute at once. */
const LENGTH = 40
const BREATHS = { fewest: 2, most: 4 }
const DEEP_CHANCE = 0.5
export const BREATH_TIME = 2.4
const NODS = { fewest: 1, most: 3 }
const CIRCLE_CHANCE = 0.4
const SPLIT_TIME = 0.7
export const NOD_GAP = 0.46
const LAST_NOD_TIME = 0.9
const CIRCLE_TIME = 1.1
const MERGE_TIME = 0.9

export function buildSteps(): MarkStep[] {
  const random = seededRandom(SEED)
  const pick = ({ fewest, most }: typeof NODS) => fewest + Math.floor(random() * (most - fewest + 1))
  const steps: MarkStep[] = []
  let t = 0
  let from = 0
  while (t < LENGTH) {
    const count = pick(BREATHS)
    steps.push({ kind: 'breathe', t, from, count, lastIsDeep: random() < DEEP_CHANCE })
    t = from + count * BREATH_TIME
    const nods = pick(NODS)
    const circles = random() < CIRCLE_CHANCE
    steps.push({ kind: 'split', t })
    t += SPLIT_TIME
    steps.push({ kind: 'nod', t, nods })
    t += (nods - 1) * NOD_GAP + LAST_NOD_TIME
    if (circles) {
      steps.push({ kind: 'circle', t })
      t += CIRCLE_TIME
    }
    steps.push({ kind: 'merge', t })
    from = t
    t += MERGE_TIME
  }
  return steps
}

/** The length of the run. It repeats after its last merge, which leads back to the start. */
export const runTime = (steps: readonly MarkStep[]): number => (steps.at(-1)?.t ?? 0) + MERGE_TIME

export function stepAt(steps: readonly MarkStep[], t: number): { step: MarkStep; next?: MarkStep } {
  if (!steps.length) throw new Error("The working mark's run has no steps")
  let first = 0
  let last = steps.length - 1
  while (first < last) {
    const middle = Math.ceil((first + last) / 2)
    if (steps[middle].t <= t) first = middle
    else last = middle - 1
  }
  return { step: steps[first], next: steps[first + 1] }
}

type Breath = { start: number; progress: number; isDeep: boolean }

export function breathAt(steps: readonly MarkStep[], t: number): Breath | undefined {
  const { next, step } = stepAt(steps, t)
  const spell = step.kind === 'merge' ? next : step
  if (spell?.kind !== 'breathe') return undefined
  const breath = Math.floor((t - spell.from) / BREATH_TIME)
  const start = spell.from + breath * BREATH_TIME
  return { start, progress: (t - start) / BREATH_TIME, isDeep: spell.lastIsDeep && breath === spell.count - 1 }
}
