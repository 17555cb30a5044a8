import { IDLE_RESTART } from '../../desktop-services/updates/idle-restart.ts'
import { noteInstallFailed } from '../../notices/record.ts'
import { APP_VERSION } from '../launch/build.ts'
import type { RelaunchView } from '../windows/placement/placement.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

/** A launch that comes later than this after the app went is the person's own: they want to see it. */
const RELAUNCH_WITHIN_MS = 15 * 60_000

type State = Pick<MachineState, 'all' | 'change'>
type RelaunchMarker = { at: number; inView?: boolean; view: RelaunchView }

/** What the restart that led to this launch left for it. Once for a launch, before the launch's account. */
export function takeRelaunchMarker({
  state = getMachineState(),
  version = APP_VERSION,
  now = Date.now(),
  // The bell's store opens with the rooms, a moment after the first window was asked for.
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

/** Just before the app restarts by itself for an update. */
export function recordAutomaticInstall(
  { inView, now, to, view }: AutomaticInstall,
  { state = getMachineState(), version: from = APP_VERSION }: { state?: State; version?: string } = {},
): void {
  const count = automaticAttempts(to, { state, version: from }) + 1
  state.change({ automaticRestart: { attempts: { count, from, to }, lastAt: now, relaunch: { at: now, inView, view } } })
}

/** The restart did not come about: the next launch is one of the person's. */
export function forgetRelaunch(state: State = getMachineState()): void {
  const { relaunch, ...rest } = state.all().automaticRestart ?? {}
  if (relaunch) state.change({ automaticRestart: rest })
}

/** How often this version has restarted by itself for that one. */
export function automaticAttempts(
  to: string,
  { state = getMachineState(), version = APP_VERSION }: { state?: State; version?: string } = {},
): number {
  const attempts = state.all().automaticRestart?.attempts
  return attempts?.from === version && attempts.to === to ? attempts.count : 0
}

/** The version that an install the person asked for is about to put in place: the next launch says whether it did. */
export const recordInstallRequest = (version: string, state: State = getMachineState()): void =>
  state.change({ installRequested: { to: version } })
export const forgetInstallRequest = (state: State = getMachineState()): void => state.change({ installRequested: undefined })
