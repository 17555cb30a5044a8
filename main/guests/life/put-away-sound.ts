import type { AlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'

/** A page that closes is silent long before this. */
const STRAY_SOUND_CHECK_MS = 5000

type PutAwaySoundServices = {
  /** The page's site, for the log. */
  describe: (targetId: BrowserTargetId) => string
  isAudible: (targetId: BrowserTargetId) => boolean
  isPutAway: (targetId: BrowserTargetId) => boolean
  close: (targetId: BrowserTargetId) => void
  alarms: AlarmGate
  info: (line: string) => void
  warn: (line: string) => void
  later: (run: () => void, milliseconds: number) => void
}

/**
 * Closes pages that play sound after their tab has navigated away, where nobody can see them. The tab keeps the address and loads it again
 * if the person goes back. Call this whenever a page may have come into that state.
 */
export function createPutAwaySound({ alarms, close, describe, info, isAudible, isPutAway, later, warn }: PutAwaySoundServices) {
  const isStray = (targetId: BrowserTargetId) => isPutAway(targetId) && isAudible(targetId)
  return (targetId: BrowserTargetId): void => {
    if (!isStray(targetId)) return
    const site = describe(targetId)
    info(`Closed a page a tab stepped away from, as it was playing sound (${site})`)
    close(targetId)
    const line = () =>
      `Stray sound: a page a tab stepped away from still plays ${STRAY_SOUND_CHECK_MS / 1000}s after it was closed (${site})`
    later(() => isStray(targetId) && alarms.raise('browser:stray-sound', line, warn), STRAY_SOUND_CHECK_MS)
  }
}
