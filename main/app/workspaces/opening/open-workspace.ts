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
  /** Lets rooms register the files in which they store paths, so that these can be rewritten. */
  registerAppStoredPaths?: () => void
}

let refusal: LaunchRefusal | undefined
let moveNotMade: MoveNotMade | undefined
let openedWithoutRecords: { path: string; at: number } | undefined

/** Returns why this launch opens no workspace, if so. It is shown instead of the workspace. */
export const getLaunchRefusal = (): LaunchRefusal | undefined => refusal

/** Returns the folder in which this launch had to create a new workspace because the previous one's records were gone, and when. */
export const getOpenedWithoutRecords = () => openedWithoutRecords

/** Returns the move that this launch was asked to make but couldn't. */
export const getFailedMove = () => moveNotMade

/**
 * Opens this process's workspace. Call it once per launch, after the user-data folder is set and before any of the workspace's stores is
 * used. Ends the process if a pinned workspace is lost.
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
    // A window shows the reason. It keeps its own state, such as its zoom, together with that of the workspace's windows.
    const { message: _, ...lost } = refusal
    beginRun({ kind: 'unplaced', id: verdict.id, machineDir: verdict.machineDir, lost })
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
  // Don't use the console, because it also writes to the log.
  process.stderr.write(`${message}\n`)
  logger.error(message)
  process.exit(1)
}
