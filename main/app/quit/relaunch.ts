import type { Launches } from '@tesselwick/desktop/types/launches.ts'
import type { Quitting } from './quitting.ts'

type Relaunch = {
  /** Where it can't, what was asked for takes effect at the next launch. */
  canRelaunch: () => boolean
  /** Asks what a quit asks; `beforeRestart` runs once the person has agreed. */
  relaunchApp: (options?: { beforeRestart?: () => void }) => Promise<'relaunching' | 'canceled'>
}

let current: Relaunch | undefined
/** The way in which this process starts anew, for procedures that a window calls. */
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
      if (!(await quitting.mayQuit())) return 'canceled'
      try {
        beforeRestart()
        launches.restart()
      } catch (error) {
        quitting.withdraw()
        throw error
      }
      // The asking window still gets its answer: leaving begins with the windows' last words.
      void quitting.leave(0)
      return 'relaunching'
    },
  }
}
