import { accessSync, constants } from 'node:fs'
import path from 'node:path'
import type { LostReason } from '@tesselwick/shared/setup.ts'
import { logger } from '../../../base/logger.ts'
import { IS_DEVELOPMENT } from '../../launch/build.ts'
import { getUserDataDir } from '../../launch/user-data-folder.ts'
import { answerSetupIn } from '../../setup/answer-setup-in.ts'
import { answerSetupByPlacing, refreshSetupFacts } from '../../setup/setup.ts'
import { isFull } from '../folder-checks/free-space.ts'
import type { RefusedFolder } from '../folder-checks/move-checks.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { problemWith } from '../opening/launch-verdict.ts'
import { getLaunchRefusal } from '../opening/open-workspace.ts'
import { workspaceUpgrades } from '../opening/workspace-upgrades.ts'
import { getWorkspaceRun, placeRun, type UnplacedRun } from '../run.ts'
import { choosePlacement } from './choose-placement.ts'
import { checkPicked, refusedWrite } from './pick.ts'
import { placeWorkspace } from './place-workspace.ts'
import { reachWorkspaceRecord } from './reach-record.ts'
import { relaunchWith } from './relaunch-with.ts'

/** `on-next-launch` means that the app can't restart itself. `unreachable` means that the folder exists but can't be read now. */
type Placed = { kind: 'placed' | 'relaunching' | 'on-next-launch' } | { kind: 'unreachable'; reason: LostReason } | RefusedFolder

/** `isMoved` means that the person says that they moved a known workspace there. Otherwise it is a copy. */
type PickedPlace = { path: string; create: boolean; isMoved: boolean }

let startWorkspace = (): Promise<void> => Promise.reject(new Error('The app has not started'))
/** Sets the function that starts the workspace. Called once. */
export const startPlacedWorkspacesWith = (start: () => Promise<void>): void => {
  startWorkspace = start
}

let placing: Promise<Placed> | undefined

/** Gives the workspace its first folder and starts it. A second call in the meantime gets the first one's result. */
export function placeFirstFolder(picked: PickedPlace): Promise<Placed> {
  placing ??= place(picked).finally(() => {
    placing = undefined
  })
  return placing
}

async function place(picked: PickedPlace): Promise<Placed> {
  const run = runToPlace(picked)
  const answer = run && (await findPlace(run, picked))
  if (answer) return answer
  await startWorkspace()
  answerSetupByPlacing()
  refreshSetupFacts()
  return { kind: 'placed' }
}

/**
 * Returns the workspace that needs a folder, or undefined if this folder was already set and only has to start. If that start failed, the
 * person may pick another folder.
 */
function runToPlace({ path: target }: PickedPlace): UnplacedRun | undefined {
  const run = getWorkspaceRun()
  if (run.kind === 'unplaced') return run
  const { id, machineDir, path: placed } = run.workspace
  return isSamePlace(placed, target) ? undefined : { kind: 'unplaced', id, machineDir }
}

/** Opens the workspace in this folder. Returns nothing on success. */
async function findPlace(run: UnplacedRun, { create, isMoved, path: target }: PickedPlace): Promise<Placed | undefined> {
  const reached = await reachWorkspaceRecord(target)
  // Missing and forbidden folders are reported by the checks below.
  if (reached.kind === 'lost' && reached.reason !== 'missing' && reached.reason !== 'denied') {
    return { kind: 'unreachable', reason: reached.reason }
  }
  // The identity file may be half synced. Replacing it would cost the workspace its keys.
  if (reached.kind === 'ready' && problemWith(target)?.reason === 'damaged') return { kind: 'unreachable', reason: 'damaged' }
  const userDataDir = getUserDataDir()
  const { unmake, verdict } = checkPicked({ makeFirst: create, target })
  const refusal = verdict.kind === 'refused' ? verdict : whyNotWritable(target)
  if (refusal) {
    unmake()
    return refusal
  }
  const { rewriteStoredPaths } = workspaceUpgrades
  const log = logger.scope('workspace')
  try {
    const placement = choosePlacement({ folder: target, isMoved, run, userDataDir, rewriteStoredPaths })
    if (placement.kind === 'restart') return await restartInto(workspaceMachineDirOf(userDataDir, placement.id))
    const workspace = placeWorkspace({ folder: target, run, userDataDir, log, packaged: !IS_DEVELOPMENT, upgrades: workspaceUpgrades })
    // Restart: a launch that refused its workspace lacks what a started one needs, and one that already opened another can't switch.
    if (getLaunchRefusal() || getWorkspaceRun().kind !== 'unplaced') return await restartInto(workspace.machineDir)
    placeRun(workspace)
    return undefined
  } catch (error) {
    const refused = refusedWrite(error)
    if (!refused) throw error
    log.warn(`No workspace could be made in ${target}`, error)
    unmake()
    return refused
  }
}

/** An existing workspace could be opened from a read-only disk, but nothing that the person types would be saved. */
function whyNotWritable(folder: string): RefusedFolder | undefined {
  try {
    accessSync(path.resolve(folder), constants.W_OK)
  } catch {
    return { kind: 'refused', reason: 'unwritable' }
  }
  return isFull(folder) ? { kind: 'refused', reason: 'full' } : undefined
}

async function restartInto(machineDir: string): Promise<Placed> {
  answerSetupIn(machineDir)
  return { kind: (await relaunchWith(() => {})) === 'relaunching' ? 'relaunching' : 'on-next-launch' }
}
