import type { Launches } from '@tesselwick/desktop/types/launches.ts'
import type { Quitting } from './quitting.ts'

type Relaunch = {
  /** Whether the app can restart itself. If not, changes take effect at the next launch. */
  canRelaunch: () => boolean
  /** Restarts the app after asking what a quit asks. `beforeRestart` runs once the person has agreed. */
  relaunchApp: (options?: { beforeRestart?: () => void }) => Promise<'relaunching' | 'canceled'>
}

let current: Relaunch | undefined
/** Returns how this process restarts, for procedures that windows call. */
export function getRelaunch(): Relaunch {
  return current ?? { canRelaunch: () => false, relaunchApp: async () => 'canceled' }
}
export const setRelaunch = (given: Relaunch | undefined): void => {
  current = given
}

export function createRelaunch({ launches, quitting }: { launches: Pick<Launches, 'restart'>; quitting: Quitting }): Relaunch {
  return {
    canRelaunch: () => true,
    async relaunchApp({ beforeRestart = () => {} } = {}) {
      if (!(await quitting.mayQuit({ restarts: true }))) return 'canceled'
      try {
        beforeRestart()
        launches.restart()
      } catch (error) {
        quitting.withdraw()
        throw error
      }
      // Not awaited, so that the window that asked still gets its answer.
      void quitting.leave(0)
      return 'relaunching'
    },
  }
}
