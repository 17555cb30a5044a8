import { IDLE_RESTART } from '../../desktop-services/updates/idle-restart.ts'
import { noteInstallFailed } from '../../notices/record.ts'
import { APP_VERSION } from '../launch/build.ts'
import type { RelaunchView } from '../windows/placement/placement.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

/** If more time than this has passed, the person started the app themselves and wants to see it. */
const RELAUNCH_WITHIN_MS = 15 * 60_000

type State = Pick<MachineState, 'all' | 'change'>
type RelaunchMarker = { at: number; inView?: boolean; view: RelaunchView }

/** Takes what an automatic restart left for this launch. Call it once per launch, before the launch is recorded. */
export function takeRelaunchMarker({
  state = getMachineState(),
  version = APP_VERSION,
  now = Date.now(),
  // Delayed, because the notices are only available once the rooms have started.
  noteFailed = (failed) => void setImmediate(noteInstallFailed, failed),
}: { state?: State; version?: string; now?: number; noteFailed?: (failed: { from: string; to: string }) => void } = {}):
  | RelaunchMarker
  | undefined {
  const { automaticRestart } = state.all()
  if (!automaticRestart) return undefined
  const { attempts, lastAt, relaunch } = automaticRestart
  const hasLanded = attempts !== undefined && attempts.from !== version
  if (attempts && !hasLanded && relaunch && attempts.count >= IDLE_RESTART.maxAttempts) noteFailed({ from: version, to: attempts.to })
  if (relaunch || hasLanded)
    state.change({ automaticRestart: { ...(lastAt !== undefined && { lastAt }), ...(attempts && !hasLanded && { attempts }) } })
  return relaunch && Math.abs(now - relaunch.at) < RELAUNCH_WITHIN_MS ? relaunch : undefined
}

type AutomaticInstall = { inView: boolean; now: number; to: string; view: RelaunchView }

/** Call this just before the app restarts by itself for an update. */
export function recordAutomaticInstall(
  { inView, now, to, view }: AutomaticInstall,
  { state = getMachineState(), version: from = APP_VERSION }: { state?: State; version?: string } = {},
): void {
  const count = automaticAttempts(to, { state, version: from }) + 1
  state.change({ automaticRestart: { attempts: { count, from, to }, lastAt: now, relaunch: { at: now, inView, view } } })
}

/** Call this if the restart didn't happen, so that the next launch counts as the person's own. */
export function forgetRelaunch(state: State = getMachineState()): void {
  const { relaunch, ...rest } = state.all().automaticRestart ?? {}
  if (relaunch) state.change({ automaticRestart: rest })
}

/** Returns how often this version has restarted by itself to install the given one. */
export function automaticAttempts(
  to: string,
  { state = getMachineState(), version = APP_VERSION }: { state?: State; version?: string } = {},
): number {
  const attempts = state.all().automaticRestart?.attempts
  return attempts?.from === version && attempts.to === to ? attempts.count : 0
}

/** Records the version whose installation the person asked for, so that the next launch can tell whether it worked. */
export const recordInstallRequest = (version: string, state: State = getMachineState()): void =>
  state.change({ installRequested: { to: version } })
export const forgetInstallRequest = (state: State = getMachineState()): void => state.change({ installRequested: undefined })
