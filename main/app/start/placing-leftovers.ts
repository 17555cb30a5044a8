import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { logger } from '../../base/logger.ts'
import type { LeftoversStore } from '../../files/finder-placing/leftovers.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

const LOCK_WAIT = { waitMs: 2000, lookEveryMs: 5 }

/** Keeps the record of unfinished copies in the machine state, which every process of this install shares. */
export const placingLeftovers = (state: () => MachineState = getMachineState): LeftoversStore => ({
  read: () => state().get('placingLeftovers') ?? [],
  change(change) {
    const store = state()
    try {
      withLockFile(`${store.file}.lock`, LOCK_WAIT, () => {
        const left = change(store.get('placingLeftovers') ?? [])
        store.set('placingLeftovers', left.length ? left : undefined)
      })
    } catch (error) {
      // The disk is full, say, and the person is moving things off it: nothing is lost but the tidying after a crash.
      logger.warn('Unfinished copies could not be noted', error)
    }
  },
})
