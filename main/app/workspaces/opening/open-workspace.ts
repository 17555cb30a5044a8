import { logger } from '../../../base/logger.ts'
import type { MoveNotMade } from '../../../notices/notice.ts'
import { IS_DEVELOPMENT } from '../../launch/build.ts'
import { settlePlatformApi } from '../../launch/platform-api.ts'
import { getUserDataDir } from '../../launch/user-data-folder.ts'
import { getMachinePreferences } from '../preferences.ts'
import { beginRun, workspaceMachineDir } from '../run.ts'
import { resolveLaunchWorkspace, type LaunchRefusal } from './launch-verdict.ts'
import { markWorkspaceOpen, releaseOpenMark } from './open-mark.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

const SKIP_WITHOUT_PIN =
  'SKIP_ONBOARDING skips setup, where the workspace is chosen, so it needs TESSELWICK_WORKSPACE naming one: a registered id or an absolute path'

type Opening = {
  upgrades?: Partial<WorkspaceUpgrades>
  /** Tells the rooms that rewrite stored paths which files hold some. */
  registerAppStoredPaths?: () => void
}

let refusal: LaunchRefusal | undefined
let moveNotMade: MoveNotMade | undefined
let openedWithoutRecords: { path: string; at: number } | undefined

/** Why this launch opens no workspace, if it does not: it is shown in the workspace's place. */
export const getLaunchRefusal = (): LaunchRefusal | undefined => refusal

/** The folder that this launch began a new workspace in although one had been there, and when. */
export const getOpenedWithoutRecords = () => openedWithoutRecords

/** The move that this launch was to make and could not. */
export const getMoveNotMade = () => moveNotMade

/**
 * Opens the one workspace of this process. Once per launch, after the user-data folder is settled and
 * before any store of a workspace is asked for. It ends the process when a pinned workspace is lost.
 */
export function openWorkspace({ upgrades = {}, registerAppStoredPaths }: Opening = {}): void {
  const log = logger.scope('workspace')
  const userDataDir = getUserDataDir()
  const pin = process.env.TESSELWICK_WORKSPACE || undefined
  registerAppStoredPaths?.()
  if (process.env.SKIP_ONBOARDING === 'true' && !pin) endLaunch(SKIP_WITHOUT_PIN)

  const verdict = resolveLaunchWorkspace({ log, packaged: !IS_DEVELOPMENT, pin, userDataDir, upgrades })
  if (verdict.kind === 'pinned-lost') {
    endLaunch(`TESSELWICK_WORKSPACE names ${verdict.lost.path}, which can't be opened: ${verdict.lost.reason}`)
  }
  if (verdict.kind === 'refused') {
    refusal = verdict.refusal
    log.info(`The workspace ${refusal.path} was not opened: ${refusal.message}`)
    // A window says why, and keeps its own state, such as its zoom, where this workspace's windows do.
    beginRun({ kind: 'unplaced', id: verdict.id, machineDir: verdict.machineDir, lost: { path: refusal.path, reason: refusal.reason } })
    return
  }
  settlePlatformApi(getMachinePreferences().get('platformApiServer'))
  if (verdict.kind === 'placed' && verdict.startedOver) openedWithoutRecords = { path: verdict.workspace.path, at: Date.now() }
  if (verdict.kind === 'placed') moveNotMade = verdict.moveNotMade
  beginRun(verdict)
  process.once('exit', releaseOpenMark)
  try {
    markWorkspaceOpen(workspaceMachineDir())
  } catch (error) {
    log.warn('Could not mark the workspace as open', error)
  }
}

function endLaunch(message: string): never {
  // Not through the console, which goes to the log too.
  process.stderr.write(`${message}\n`)
  logger.error(message)
  process.exit(1)
}
