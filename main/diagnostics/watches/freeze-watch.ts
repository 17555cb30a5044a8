import { longDuration } from '@tesselwick/shared/duration-words.ts'

/** How often the watchdog checks the main thread's heartbeat. */
export const FREEZE_CHECK_MS = 1000
/** Many heartbeats, so that a short stall doesn't count as a freeze. */
const FREEZE_AFTER_MS = 5000
/** If a check comes this late, the watchdog was held up itself: the computer slept, or the whole process stood still. */
const HELD_AFTER_MS = 3000

/** Rewrites the marker rarely enough during a long freeze, while keeping its duration accurate to a fifth. */
const markerEveryMs = (frozenMs: number) => Math.max(2000, frozenMs / 5)

/** The processor time of the whole process, in microseconds. */
type ProcessorTime = { system: number; user: number }

export type Freeze = {
  /**
   * The processor time used during the freeze, in percent of one core. An idle process is waiting for something, a busy one is computing.
   */
  cpu: ProcessorTime
  frozenMs: number
  /** When the main thread was last seen running, in milliseconds since 1970. */
  startedAt: number
}

type FreezeCheck = { kind: 'frozen' | 'still' | 'recovered'; freeze: Freeze }

type FreezeWatch = {
  /** `at` is a monotonic time, `now` the clock's. */
  check(seen: { at: number; beats: number; cpu: ProcessorTime; now: number }): FreezeCheck | undefined
}

/** Detects from the heartbeat alone when the main thread has frozen, is still frozen, and runs again. */
export function createFreezeWatch(): FreezeWatch {
  let last: { at: number; beats: number } | undefined
  let runningAt = { cpu: { system: 0, user: 0 }, now: 0 }
  let stuckMs = 0
  let markedMs = 0
  let freeze: Freeze | undefined

  return {
    check({ at, beats, cpu, now }) {
      const before = last
      last = { at, beats }
      if (!before || beats !== before.beats) {
        const ended = freeze
        freeze = undefined
        stuckMs = 0
        runningAt = { cpu, now }
        return ended && { kind: 'recovered', freeze: ended }
      }
      const sinceMs = at - before.at
      if (sinceMs > HELD_AFTER_MS) return undefined
      stuckMs += sinceMs
      if (stuckMs < FREEZE_AFTER_MS) return undefined
      const isNew = !freeze
      freeze = {
        cpu: {
          system: percentOfCore(cpu.system - runningAt.cpu.system, stuckMs),
          user: percentOfCore(cpu.user - runningAt.cpu.user, stuckMs),
        },
        frozenMs: Math.round(stuckMs),
        startedAt: runningAt.now,
      }
      if (!isNew && stuckMs - markedMs < markerEveryMs(markedMs)) return undefined
      markedMs = stuckMs
      return { kind: isNew ? 'frozen' : 'still', freeze }
    },
  }
}

const percentOfCore = (microseconds: number, ms: number) => Math.round(microseconds / 10 / ms)

/** For example "12 seconds (CPU 98% user, 1% system)". */
export const describeFreeze = ({ cpu, frozenMs }: Pick<Freeze, 'cpu' | 'frozenMs'>): string =>
  `${longDuration(frozenMs)} (CPU ${cpu.user}% user, ${cpu.system}% system)`
