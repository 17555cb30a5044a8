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
import { checkPicked } from './pick.ts'
import { placeWorkspace } from './place-workspace.ts'
import { reachWorkspaceRecord } from './reach-record.ts'
import { relaunchWith } from './relaunch-with.ts'

/** `on-next-launch`: the app can't restart itself. `unreachable`: the folder is there, and can't be read right now. */
type Placed = { kind: 'placed' | 'relaunching' | 'on-next-launch' } | { kind: 'unreachable'; reason: LostReason } | RefusedFolder

type PickedPlace = { path: string; create: boolean }

let startWorkspace = (): Promise<void> => Promise.reject(new Error('The app has not started'))
/** Whoever starts workspaces says how, once. */
export const startPlacedWorkspacesWith = (start: () => Promise<void>): void => {
  startWorkspace = start
}

let placing: Promise<Placed> | undefined

/** Gives the workspace that has no folder yet the picked one, and starts it. A second ask meanwhile gets the first one's answer. */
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

/** Nothing where the folder was placed before, and only has to start. Where that one did not start, the person may pick another. */
function runToPlace({ path: target }: PickedPlace): UnplacedRun | undefined {
  const run = getWorkspaceRun()
  if (run.kind === 'unplaced') return run
  const { id, machineDir, path: placed } = run.workspace
  return isSamePlace(placed, target) ? undefined : { kind: 'unplaced', id, machineDir }
}

/** Answers nothing once the workspace is placed here. */
async function findPlace(run: UnplacedRun, { create, path: target }: PickedPlace): Promise<Placed | undefined> {
  const reached = await reachWorkspaceRecord(target)
  // What is not there, or not allowed, has a verdict of its own.
  if (reached.kind === 'lost' && reached.reason !== 'missing' && reached.reason !== 'denied') {
    return { kind: 'unreachable', reason: reached.reason }
  }
  // Half synced, say: a new record in its place would cost the workspace its keys.
  if (reached.kind === 'ready' && problemWith(target)?.reason === 'damaged') return { kind: 'unreachable', reason: 'damaged' }
  const userDataDir = getUserDataDir()
  const { unmake, verdict } = checkPicked({ makeFirst: create, target })
  const refusal = verdict.kind === 'refused' ? verdict : whyNotWritable(target)
  if (refusal) {
    unmake()
    return refusal
  }
  const { rewriteStoredPaths } = workspaceUpgrades
  const placement = choosePlacement({ folder: target, run, userDataDir, rewriteStoredPaths })
  if (placement.kind === 'restart') return restartInto(workspaceMachineDirOf(userDataDir, placement.id))

  const log = logger.scope('workspace')
  try {
    const workspace = placeWorkspace({ folder: target, run, userDataDir, log, packaged: !IS_DEVELOPMENT, upgrades: workspaceUpgrades })
    // A launch that had refused its workspace lacks what a started one needs; one that began another holds on to that.
    if (getLaunchRefusal() || getWorkspaceRun().kind !== 'unplaced') return await restartInto(workspace.machineDir)
    placeRun(workspace)
    return undefined
  } catch (error) {
    const reason = REFUSED_WRITES[(error as NodeJS.ErrnoException).code ?? '']
    if (!reason) throw error
    log.warn(`No workspace could be made in ${target}`, error)
    unmake()
    return { kind: 'refused', reason }
  }
}

const REFUSED_WRITES: Partial<Record<string, 'full' | 'unwritable'>> = {
  ENOSPC: 'full',
  EDQUOT: 'full',
  EROFS: 'unwritable',
  EACCES: 'unwritable',
  EPERM: 'unwritable',
}

/** A workspace that is there is opened from a disk that can be read alone, but nothing that is typed in it would last. */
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
