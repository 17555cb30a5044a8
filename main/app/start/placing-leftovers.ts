import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { logger } from '../../base/logger.ts'
import type { LeftoversStore } from '../../files/finder-placing/leftovers.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

const LOCK_WAIT = { waitMs: 2000, lookEveryMs: 5 }

/** Stores the list of unfinished copies in the machine state, which all processes of this installation share. */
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
      // For example because the disk is full while the person moves files off it. The only loss is that a crash leaves files behind.
      logger.warn('Unfinished copies could not be noted', error)
    }
  },
})
