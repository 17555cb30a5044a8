import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import type { LeavingStep } from '../../room.ts'

export type Quitting = {
  /** The person wants to quit: asks what there is to ask, once, and ends the app unless they stay. Answers whether it ends. */
  quit(): Promise<boolean>
  /** Asks the same without ending the app yet; a yes holds for the quit that follows. */
  mayQuit(): Promise<boolean>
  /** The quit that was agreed to does not come: the next one asks again. */
  withdraw(): void
  /** Ends the app without asking: the system wants it, or the app cannot go on. */
  leave(code: number): Promise<void>
  isLeaving(): boolean
}

/** The one way out of the app. Every step of leaving is waited for within its bound, and a failing one holds up no other. */
export function createQuitting(given: {
  /** In the order in which they are asked. */
  confirmations: readonly (() => Promise<boolean>)[]
  steps: () => readonly LeavingStep[]
  exit: (code: number) => void
}): Quitting {
  const { confirmations, steps, exit } = given
  let asking: Promise<boolean> | undefined
  let leaving: Promise<void> | undefined

  async function ask() {
    for (const confirm of confirmations) if (!leaving && !(await confirm())) return false
    return true
  }
  /** However many ways the person quits at once, one alert asks. */
  async function mayQuit() {
    asking ??= ask()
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
      // Nothing else may be left that keeps the process.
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
