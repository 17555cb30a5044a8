import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import type { LeavingStep } from '../../room.ts'

export type Quitting = {
  /**
   * Handles the person's wish to quit. Asks everything that has to be asked, once, and ends the app unless the person cancels. Returns
   * whether it ends.
   */
  quit(): Promise<boolean>
  /**
   * Asks the same questions without ending the app yet. A yes also counts for the quit that follows. With `restarts`, the app comes back by
   * itself.
   */
  mayQuit(ending?: { restarts: boolean }): Promise<boolean>
  /** Call this if the agreed quit doesn't happen, so that the next one asks again. */
  withdraw(): void
  /** Ends the app without asking, because the system demands it or the app can't go on. */
  leave(code: number): Promise<void>
  isLeaving(): boolean
}

/** The only way to end the app. Each step has its own time limit, and a failing step doesn't hold up the others. */
export function createQuitting(given: {
  /** Asks the person about all that would be lost. Returns whether to quit. */
  confirm: (ending: { restarts: boolean }) => Promise<boolean>
  steps: () => readonly LeavingStep[]
  exit: (code: number) => void
}): Quitting {
  const { confirm, steps, exit } = given
  let asking: Promise<boolean> | undefined
  let leaving: Promise<void> | undefined

  /** If the person quits in several ways at once, only one alert appears. */
  async function mayQuit(ending = { restarts: false }) {
    asking ??= leaving ? Promise.resolve(true) : confirm(ending)
    const isLeft = await asking
    if (!isLeft) asking = undefined
    return isLeft
  }
  async function leaveNow(code: number) {
    for (const { name, withinMs, run } of steps()) {
      let isDone = false
      const work = (async () => {
        try {
          await run()
        } catch (error) {
          captureFor('quit')(error)
        }
        isDone = true
      })()
      // With `ref`, because nothing else may be keeping the process alive.
      await settledWithin(work, withinMs, { ref: true })
      if (!isDone) logger.warn(`Quit went on without waiting longer for "${name}"`)
    }
    exit(code)
  }
  const leave = (code: number) => (leaving ??= leaveNow(code))

  return {
    async quit() {
      if (!(await mayQuit())) return false
      void leave(0)
      return true
    },
    mayQuit,
    withdraw() {
      asking = undefined
    },
    leave,
    isLeaving: () => leaving !== undefined,
  }
}
