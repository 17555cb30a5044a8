/*
 * Tests the decision about an idle restart by itself, and then the driver that acts on it. The
 * table and the test after it call `stepIdleRestart` with made-up facts and a fixed time, so no
 * clock is involved. The last test runs `startIdleRestart` on real timers with a fake updater, and
 * changes the window between the driver's two reads.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { startIdleRestart } from './idle-driver.ts'
import { IDLE_RESTART, idleRestartTimings, stepIdleRestart, type IdleRestartFacts, type IdleRestartState } from './idle-restart.ts'
import type { InstallMode } from './updater.ts'

const NOW = 1_800_000_000_000
const { backstopAfterMs, backstopQuietMs, lockedMs, noWindowMs, personAwayMs, spacingMs, maxAttempts } = IDLE_RESTART
/**
 * The starting point of every row, which alone gives `in-use`. A row's facts replace whole entries
 * and aren't merged deeply, so a row that sets `windows` has to give all of its fields.
 */
const atWork: IdleRestartFacts = {
  now: NOW,
  update: { type: 'ready', stagedSince: NOW - 1000 },
  attempts: 0,
  work: 'idle',
  windows: { focused: false, fullScreen: false, shown: true },
  person: { awayMs: 0 },
}
const focused = { focused: true, fullScreen: false, shown: true }
/**
 * Staged exactly `backstopAfterMs` ago, so the `backstop` row also shows that the limit itself is
 * enough.
 */
const old = { type: 'ready', stagedSince: NOW - backstopAfterMs } as const

// The columns are the name, the changed facts, the state from earlier steps and the expected
// blocker or reason. Many values lie right on a limit: `NOW - spacingMs + 1` is one millisecond
// short of the required distance, so the restart still has to wait. Rows with two causes show
// which goes first, such as `no-update` although work is busy.
test.each<[string, Partial<IdleRestartFacts>, IdleRestartState, string]>([
  ['somebody uses the computer', {}, {}, 'in-use'],
  ['nothing is staged', { update: { type: 'none' }, work: 'busy' }, {}, 'no-update'],
  ['an update is on its way', { update: { type: 'busy' } }, {}, 'update-busy'],
  ['it has come back too often', { attempts: maxAttempts }, {}, 'attempts-used'],
  ['it has just restarted', { lastAutomaticRestartAt: NOW - spacingMs + 1 }, {}, 'restarted-recently'],
  ['agents work', { work: 'busy', person: { awayMs: personAwayMs } }, {}, 'work-busy'],
  ['nobody knows whether they do', { work: 'unknown' }, {}, 'work-unknown'],
  ['the person is in a window', { windows: focused }, {}, 'focused'],
  ['a film runs', { windows: { focused: false, fullScreen: true, shown: true }, person: { awayMs: personAwayMs } }, {}, 'full-screen'],
  ['the screen was locked for long', { windows: focused, person: { awayMs: 0, lockedSince: NOW - lockedMs } }, {}, 'locked'],
  [
    'no window was shown for long',
    { windows: { ...focused, focused: false, shown: false } },
    { noWindowSince: NOW - noWindowMs },
    'no-window',
  ],
  ['nobody touched the computer for long', { person: { awayMs: personAwayMs } }, {}, 'away'],
  [
    'the last restart lies ahead of a clock that was set back',
    { lastAutomaticRestartAt: NOW + 1e9, person: { awayMs: personAwayMs } },
    {},
    'away',
  ],
  ['it waited for days, and all is quiet', { update: old }, { quietSince: NOW - backstopQuietMs }, 'backstop'],
  ['it waited for days, and all has just become quiet', { update: old }, {}, 'in-use'],
])('when %s', (_name, facts, state, expected) => {
  // Passes no `timings`, so the default ones apply.
  const { verdict } = stepIdleRestart({ facts: { ...atWork, ...facts }, state })
  expect(verdict.type === 'wait' ? verdict.blocker : verdict.reason).toBe(expected)
})

test('focusing the window restarts the idle time, and a clock that was set back only does the same', () => {
  const step = (facts: Partial<IdleRestartFacts>, state: IdleRestartState) =>
    stepIdleRestart({ facts: { ...atWork, ...facts }, state }).state
  // Focus clears both start times, so quiet and the absence of windows have to be measured from
  // the beginning again.
  expect(step({ windows: focused }, { quietSince: 1, noWindowSince: 1 })).toEqual({})
  // A start that lies 5000 ms ahead is pulled back to now. Otherwise the wait would be longer by
  // the distance that the clock was moved.
  expect(step({}, { quietSince: NOW + 5000 })).toEqual({ quietSince: NOW })
  // The fast timings shorten the waits but leave the number of attempts as it is.
  expect(idleRestartTimings({ fast: true })).toMatchObject({ spacingMs: 60_000, recheckMs: 1000, backstopAfterMs: 30_000, maxAttempts })
})

test('the last check before the quit decides, and a restart that did not happen is not recorded', async () => {
  // The driver gets this same object at every read, so changing `focused` later changes what it
  // sees.
  const windows = { ...focused, focused: false, open: 1 }
  const outcomes: string[] = []
  const [record, forget] = [vi.fn<(install: object) => void>(), vi.fn<() => void>()]
  let before = () => {}
  let result: 'failed' | 'installing' = 'failed'
  const stop = startIdleRestart({
    updater: {
      // Staged just now at each read, so the backstop can't be the reason for a restart. It has to
      // come from the time away.
      facts: () => ({ type: 'ready', stagedSince: Date.now(), version: '1.2.0' }),
      installAsksForPassword: async () => false,
      async quitAndInstall(mode?: InstallMode) {
        // Runs after the driver's first read and before `confirm` makes the second, which is the
        // gap that this test is about.
        before()
        const type = (await mode!.confirm('1.2.0')) ? result : 'quit-canceled'
        outcomes.push(type)
        return type === 'failed' ? { type, message: 'The disk is full' } : { type }
      },
    },
    services: {
      automaticRestarts: { attempts: () => 0, lastAt: () => undefined, record, forget },
      // Exactly the required time away, so every look allows a restart unless a window has focus.
      awayMs: async () => personAwayMs,
      atStake: async () => [],
      runningVersion: '1.0.0',
      windowStates: async () => windows,
    },
    isScreenLocked: async () => false,
    timings: { ...IDLE_RESTART, recheckMs: 1 },
  })
  // Registered before the first expectation, so the timers stop even if one of them fails.
  onTestFinished(stop)
  // The first read allows the restart, then the window gets focus, and the second read refuses it.
  before = () => void (windows.focused = true)
  // The window keeps its focus, so later looks end at their first read and the list stays at one
  // entry.
  await vi.waitFor(() => expect(outcomes).toEqual(['quit-canceled']))
  expect(record).not.toHaveBeenCalled()

  // Has to be reset before the focus is taken away, or the next attempt would set it again and be
  // canceled too.
  before = () => {}
  windows.focused = false
  // Now `confirm` agrees and records the restart, but the updater answers `failed`, so the record
  // is taken back.
  await vi.waitFor(() => expect(forget).toHaveBeenCalled())
  // One window is open and shown on an unlocked screen, which makes the view `front` and `inView`
  // true.
  expect(record.mock.calls[0]).toEqual([expect.objectContaining({ inView: true, to: '1.2.0', view: 'front' })])
  result = 'installing'
})
