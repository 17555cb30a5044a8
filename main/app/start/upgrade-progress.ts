import type { UpgradeProgress } from '../../../src/shared/upgrade-progress.ts'
import { publisher } from '../../base/publisher.ts'

/** What is over by then needs no words in a window. */
const SHORT_MS = 1000
/** From here on the end can be foreseen. */
const FORESEEN_AFTER_MS = 200

let progress: UpgradeProgress | undefined
let toldAt = 0
const isLong = Promise.withResolvers<void>()

/** How far the upgrade is that windows show; nothing while there is none to show. */
export const upgradeProgress = (): UpgradeProgress | undefined => progress

/** Settles once the upgrade of the workspace is known to take long: windows then come before it, and show how far it is. */
export const upgradeTakesLong: Promise<void> = isLong.promise

/** Windows that load from here on are those of an open workspace. */
export const endUpgradeProgress = (): void => {
  progress = undefined
}

/** A workspace that was upgraded before has nothing to show: looking it through is no progress. */
export function showUpgradeProgress(hasWork: boolean) {
  if (!hasWork) return { tell: undefined, stop() {} }
  const show = (now: UpgradeProgress) => {
    progress = now
    isLong.resolve()
    publisher.publish('workspace.upgrade-progress', null)
  }
  const timer = setTimeout(() => show({ done: 0, all: 0 }), SHORT_MS)
  let began: number | undefined
  return {
    tell(done: number, all: number) {
      const now = performance.now()
      began ??= now
      const foreseen = ((now - began) / done) * all
      const isShown = progress !== undefined || (now - began > FORESEEN_AFTER_MS && foreseen > SHORT_MS)
      if (!isShown || now - toldAt < 100) return
      toldAt = now
      show({ done, all })
    },
    stop: () => clearTimeout(timer),
  }
}
