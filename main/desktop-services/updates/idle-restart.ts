/** When the app restarts by itself for an update: once nobody is using the computer, or after days without such a chance. */
export const IDLE_RESTART = {
  backstopAfterMs: 3 * 24 * 3600_000,
  backstopQuietMs: 10 * 60_000,
  lockedMs: 5 * 60_000,
  noWindowMs: 10 * 60_000,
  personAwayMs: 30 * 60_000,
  recheckMs: 60_000,
  spacingMs: 3600_000,
  maxAttempts: 3,
}
export type IdleRestartTimings = typeof IDLE_RESTART

export type IdleRestartFacts = {
  now: number
  update: { type: 'none' } | { type: 'busy' } | { type: 'ready'; stagedSince: number }
  /** How often this version has already restarted for this update. */
  attempts: number
  lastAutomaticRestartAt?: number
  work: 'idle' | 'busy' | 'unknown'
  /** `shown`: at least one window is on the screen. */
  windows: { focused: boolean; fullScreen: boolean; shown: boolean }
  person: { lockedSince?: number; awayMs: number }
}
export type IdleRestartState = { noWindowSince?: number; quietSince?: number }

type IdleRestartBlocker =
  | 'no-update'
  | 'update-busy'
  | 'attempts-used'
  | 'restarted-recently'
  | 'work-busy'
  | 'work-unknown'
  | 'focused'
  | 'full-screen'
  | 'in-use'
type IdleRestartVerdict =
  | { type: 'wait'; blocker: IdleRestartBlocker }
  | { type: 'restart'; reason: 'locked' | 'no-window' | 'away' | 'backstop' }

type Step = { facts: IdleRestartFacts; state: IdleRestartState; timings?: IdleRestartTimings }

/** Evaluates one reading of the facts. `state` carries over since when each condition has held. */
export function stepIdleRestart({ facts, state, timings = IDLE_RESTART }: Step): { state: IdleRestartState; verdict: IdleRestartVerdict } {
  const { now, update, windows, person } = facts
  const blocker = blockerOf(facts, timings)
  // If the clock was set back, count from now. Otherwise both times would have to wait until it has caught up.
  const since = (before: number | undefined) => Math.min(before ?? now, now)
  const next: IdleRestartState = {
    ...(!windows.shown && { noWindowSince: since(state.noWindowSince) }),
    ...(!blocker && { quietSince: since(state.quietSince) }),
  }
  if (blocker) return { state: next, verdict: { type: 'wait', blocker } }

  const heldFor = (start: number | undefined) => (start === undefined ? -1 : now - start)
  const reasons = [
    ['locked', heldFor(person.lockedSince) >= timings.lockedMs],
    ['no-window', heldFor(next.noWindowSince) >= timings.noWindowMs],
    ['away', person.awayMs >= timings.personAwayMs],
    [
      'backstop',
      update.type === 'ready' &&
        heldFor(update.stagedSince) >= timings.backstopAfterMs &&
        heldFor(next.quietSince) >= timings.backstopQuietMs,
    ],
  ] as const
  const reason = reasons.find(([, holds]) => holds)?.[0]
  return { state: next, verdict: reason ? { type: 'restart', reason } : { type: 'wait', blocker: 'in-use' } }
}

function blockerOf(facts: IdleRestartFacts, timings: IdleRestartTimings): IdleRestartBlocker | undefined {
  const { now, update, attempts, lastAutomaticRestartAt: lastAt, work, windows, person } = facts
  if (update.type === 'none') return 'no-update'
  if (update.type === 'busy') return 'update-busy'
  if (attempts >= timings.maxAttempts) return 'attempts-used'
  // A time in the future only says that the clock was set back.
  if (lastAt !== undefined && lastAt <= now && now - lastAt < timings.spacingMs) return 'restarted-recently'
  if (work !== 'idle') return work === 'busy' ? 'work-busy' : 'work-unknown'
  if (windows.focused && person.lockedSince === undefined) return 'focused'
  return windows.fullScreen ? 'full-screen' : undefined
}

/** `fast` is for testing: a minute becomes a second. */
export function idleRestartTimings({ fast }: { fast: boolean }): IdleRestartTimings {
  if (!fast) return IDLE_RESTART
  const sixtieth = (milliseconds: number) => Math.round(milliseconds / 60)
  const { backstopQuietMs, lockedMs, noWindowMs, personAwayMs, spacingMs } = IDLE_RESTART
  return {
    ...IDLE_RESTART,
    backstopAfterMs: 30_000,
    recheckMs: 1000,
    backstopQuietMs: sixtieth(backstopQuietMs),
    lockedMs: sixtieth(lockedMs),
    noWindowMs: sixtieth(noWindowMs),
    personAwayMs: sixtieth(personAwayMs),
    spacingMs: sixtieth(spacingMs),
  }
}
