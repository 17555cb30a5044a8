import { isNewer } from '@tesselwick/shared/version-order.ts'
import { logger } from '../../base/logger.ts'
import { openedActionLog } from '../../diagnostics/activity/action-log.ts'
import { noteInstallFailed, noteUpdate } from '../../notices/record.ts'
import { APP_VERSION, IS_DEVELOPMENT } from '../launch/build.ts'
import { isTestBuild } from '../setup/test-builds.ts'
import { getMachineState, type MachineState } from './machine-state.ts'

/** Whether the app's version changed since the last launch. `asked` means that the person had asked for the update. */
type LaunchOutcome = { kind: 'updated'; asked: boolean; from: string } | { kind: 'install-failed'; to: string } | { kind: 'none' }

type Versions = { current: string; previous?: string; requested?: string }

/** Any newer version counts as an update, even if another one was requested. */
export function launchOutcome({ current, previous, requested }: Versions): LaunchOutcome {
  if (previous !== undefined && isNewer(current, previous)) return { kind: 'updated', asked: requested !== undefined, from: previous }
  if (requested !== undefined && isNewer(requested, current)) return { kind: 'install-failed', to: requested }
  return { kind: 'none' }
}

type Launch = {
  /** Whether the app restarted by itself while the person was watching. */
  restartedInView?: boolean
  /** Called at the first launch of a release after builds that were given out for trying. */
  greetTesters?: () => void
  version?: string
  isReleased?: boolean
  state?: Pick<MachineState, 'all' | 'change'>
}

/** Posts a notice about an update that was installed or failed, and stores this launch's version. Call it once per launch. */
export function checkRecentVersionBump(launch: Launch = {}): void {
  const {
    isReleased = !IS_DEVELOPMENT || process.env.FORCE_DEV_AUTO_UPDATE === 'true',
    restartedInView: restarted = false,
    greetTesters = () => {},
    state = getMachineState(),
    version: current = APP_VERSION,
  } = launch
  if (!isReleased) return
  const { installRequested, lastLaunchedVersion: previous } = state.all()
  if (previous !== undefined && previous !== current) noteInstalledUpdate({ from: previous, to: current })
  if (previous !== undefined && isTestBuild(previous) && !isTestBuild(current)) greetTesters()
  const outcome = launchOutcome({ current, previous, requested: installRequested?.to })
  if (outcome.kind === 'updated') {
    noteUpdate({ asked: outcome.asked, from: outcome.from, restarted, to: current })
    openedActionLog()?.record({ kind: 'update', from: outcome.from, to: current })
  }
  if (outcome.kind === 'install-failed') noteInstallFailed({ from: current, to: outcome.to })
  state.change({ installRequested: undefined, lastLaunchedVersion: current })
}

/** Also logs downgrades, for which there is no notice but which matter when looking into a problem. */
const noteInstalledUpdate = ({ from, to }: { from: string; to: string }) => logger.info(`This is ${to}; the last launch was ${from}`)
