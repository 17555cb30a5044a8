import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'

/** Each run needs a few hundred megabytes of memory. */
export const MAX_RUNS = 3
/** On some documents LibreOffice never ends. A run may take this long if others wait for its place, or else the longer time. */
const WANTED_PLACE_MS = 5 * 60_000
const ANY_PLACE_MS = 30 * 60_000

type Run = { end: AbortController; isLong: boolean }

type RunPlace = {
  /** Aborts when the run has to end. The reason says after how long, in words. */
  ended: AbortSignal
  giveBack: () => void
}

export type RunPlaces = {
  /** Waits until another LibreOffice may run. Undefined if aborted. `onWait` is told how many others are running. */
  take: (signal: AbortSignal | undefined, onWait: (others: number) => void) => Promise<RunPlace | undefined>
}

export function createRunPlaces({ anyMs = ANY_PLACE_MS, most = MAX_RUNS, wantedMs = WANTED_PLACE_MS } = {}): RunPlaces {
  const runs = new Set<Run>()
  const waiting: (() => void)[] = []

  /** Ends as many of the runs that take long as there are others waiting, the oldest first. */
  const makeRoom = () => {
    const going = Array.from(runs).filter((run) => !run.end.signal.aborted)
    const alreadyEnding = runs.size - going.length
    const wanted = Math.max(0, waiting.length - alreadyEnding)
    const long = going.filter((run) => run.isLong)
    for (const run of long.slice(0, wanted)) run.end.abort(`${minutes(wantedMs)}, because other documents were waiting`)
  }

  const start = (): RunPlace => {
    const run: Run = { end: new AbortController(), isLong: false }
    runs.add(run)
    const timers = [
      setTimeout(() => {
        run.isLong = true
        makeRoom()
      }, wantedMs),
      setTimeout(() => run.end.abort(minutes(anyMs)), anyMs),
    ]
    for (const timer of timers) timer.unref()
    const giveBack = () => {
      timers.forEach((timer) => clearTimeout(timer))
      runs.delete(run)
      waiting.shift()?.()
    }
    return { ended: run.end.signal, giveBack }
  }

  return {
    take: async (signal, onWait) => {
      if (runs.size >= most) onWait(runs.size)
      while (runs.size >= most && !signal?.aborted) {
        const { promise, resolve } = Promise.withResolvers<void>()
        waiting.push(resolve)
        makeRoom()
        await untilAborted(promise, signal, () => {})
        const place = waiting.indexOf(resolve)
        if (place >= 0) waiting.splice(place, 1)
      }
      if (!signal?.aborted) return start()
      // This call may have been woken for a free place. Pass it on to the next one.
      if (runs.size < most) waiting.shift()?.()
      return undefined
    },
  }
}

const minutes = (ms: number) => `${Math.round(ms / 60_000)} minutes`
