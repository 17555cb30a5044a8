/*
 * Looks at regular intervals whether a downloaded update can be installed unnoticed, and starts
 * the restart if so. Each look gathers facts with `read` and leaves the decision to
 * `stepIdleRestart`, whose state is carried from one look to the next. Before the app really
 * quits, `confirm` reads everything again, because the person may have come back in the meantime.
 * Restarts are recorded before they happen and forgotten if they fail.
 */
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { nameAtStake } from '../../../src/shared/at-stake-words.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { noteUpdateWaits } from '../../notices/record.ts'
import type { UpdatesServices } from './services.ts'
import { stepIdleRestart, type IdleRestartFacts, type IdleRestartState, type IdleRestartTimings } from './idle-restart.ts'
import type { AppUpdater } from './updater.ts'

type Driver = {
  updater: Pick<AppUpdater, 'facts' | 'quitAndInstall' | 'installAsksForPassword'>
  services: Pick<UpdatesServices, 'atStake' | 'automaticRestarts' | 'awayMs' | 'runningVersion' | 'windowStates'>
  isScreenLocked: () => Promise<boolean>
  timings: IdleRestartTimings
  now?: () => number
  tellWaiting?: typeof noteUpdateWaits
}

/** Restarts the app for a downloaded update while nobody is using it. Returns a function that stops this. */
export function startIdleRestart({
  updater,
  services,
  isScreenLocked,
  timings,
  now = Date.now,
  tellWaiting = noteUpdateWaits,
}: Driver): () => void {
  const { atStake, automaticRestarts: remembered, awayMs, runningVersion, windowStates } = services
  let state: IdleRestartState = {}
  let lockedSince: number | undefined
  let timer: NodeJS.Timeout | undefined
  let isEnded = false

  async function read() {
    const update = updater.facts()
    // If the install needs a password, nobody is there to type it, and the app would stay closed until the person is back.
    if (update.type !== 'ready' || (await updater.installAsksForPassword())) {
      // Times that were measured for one update mustn't count for the next, so they start over.
      state = {}
      lockedSince = undefined
      return undefined
    }
    const [isLocked, away, windows, held] = await Promise.all([isScreenLocked(), awayMs(), windowStates(), atStake()])
    // Taken after the answers have arrived, so that the time spent waiting for them is included.
    const at = now()
    // Keeps the first moment at which the screen was seen locked, and drops it once it is
    // unlocked. If the clock is set back, the start moves along: locked since 5000 with a clock
    // that now says 3000 becomes 3000, so the duration is never negative.
    lockedSince = isLocked ? Math.min(lockedSince ?? at, at) : undefined
    const facts: IdleRestartFacts = {
      now: at,
      update,
      attempts: remembered.attempts(update.version),
      lastAutomaticRestartAt: remembered.lastAt(),
      work: !held.length ? 'idle' : held.some(({ kind }) => kind !== 'unknown') ? 'busy' : 'unknown',
      windows,
      person: { lockedSince, awayMs: away },
    }
    const step = stepIdleRestart({ facts, state, timings })
    state = step.state
    // A page with a half-filled form could otherwise keep updates away for ever, and nobody would know why.
    const isHeldUp =
      facts.work === 'busy' && stepIdleRestart({ facts: { ...facts, work: 'idle' }, state, timings }).verdict.type === 'restart'
    // Tells the person only if the work alone is in the way, which the second call with `idle`
    // finds out, and only if the update has been staged for at least `backstopAfterMs`.
    if (isHeldUp && at - update.stagedSince >= timings.backstopAfterMs)
      tellWaiting({ from: runningVersion, to: update.version, what: nameAtStake(held) })
    return { isTime: step.verdict.type === 'restart', isLocked, windows }
  }

  async function look() {
    if (!(await read())?.isTime) return
    let isRecorded = false
    const outcome = await updater.quitAndInstall({
      type: 'automatic',
      // Updates the same `state` as the first read, so the two count as consecutive steps.
      async confirm(to) {
        const last = await read()
        // `isEnded` matters because stopping clears the timer but doesn't interrupt a look that is
        // under way.
        if (!last?.isTime || isEnded) return false
        const { open, shown } = last.windows
        // Has to be written before the quit, as the process may not live to do it later. Without
        // open windows the view is `hidden`; with two open but none shown it is `minimized`. A
        // locked screen makes `inView` false even if a window is shown.
        remembered.record({ inView: shown && !last.isLocked, now: now(), to, view: !open ? 'hidden' : shown ? 'front' : 'minimized' })
        isRecorded = true
        return true
      },
    })
    // An attempt that ended before the record was written has nothing to take back.
    if (isRecorded && outcome.type !== 'installing') remembered.forget()
  }

  // The next timer starts only when a look has ended, so looks never overlap however long one
  // takes. An error is reported and doesn't end the series.
  function next() {
    timer = setTimeout(() => {
      void look()
        .catch(captureFor('updates'))
        .finally(() => !isEnded && next())
    }, timings.recheckMs).unref()
  }
  next()
  return () => {
    isEnded = true
    clearTimeout(timer)
  }
}

/**
 * Each pattern searches the program's output. `tasklist` also prints a line if no process matches,
 * so the Windows pattern requires the process's name at the start of a line.
 */
const ASK: Partial<Record<NodeJS.Platform, { program: string; args: string[]; locked: RegExp }>> = {
  linux: { program: 'loginctl', args: ['show-session', 'auto', '-p', 'LockedHint', '--value'], locked: /^yes$/m },
  darwin: { program: '/usr/sbin/ioreg', args: ['-n', 'Root', '-d1'], locked: /"CGSSessionScreenIsLocked"\s*=\s*Yes/ },
  // LogonUI draws the lock screen and runs only while that is shown.
  win32: { program: 'tasklist', args: ['/fi', 'imagename eq LogonUI.exe', '/nh'], locked: /^LogonUI\.exe/im },
}

/** If the system doesn't say, the screen counts as unlocked. */
export async function isScreenLockedOn(platform: NodeJS.Platform, run: RunProgram): Promise<boolean> {
  // A platform without an entry gives false, without running a program.
  const ask = ASK[platform]
  return ask !== undefined && ask.locked.test((await run(ask.program, ask.args, { timeoutMs: 5000 })).stdout)
}
