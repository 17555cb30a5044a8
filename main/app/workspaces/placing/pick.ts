import { mkdirSync, rmdirSync } from 'node:fs'
import path from 'node:path'
import { getUserDataDir } from '../../launch/user-data-folder.ts'
import {
  checkMoveTarget,
  checkNewFolderTarget,
  isNameTaken,
  type FolderVerdict,
  type MovedWorkspace,
  type RefusedFolder,
} from '../folder-checks/move-checks.ts'
import { getWorkspaceRun } from '../run.ts'
import { reachWorkspaceRecord } from './reach-record.ts'

/** The workspace whose folder a window picks; on a first launch it has none. */
function workspaceToPlace(): MovedWorkspace {
  const run = getWorkspaceRun()
  return run.kind === 'unplaced' ? { id: run.id } : run.workspace
}

/** What every check of a picked folder is made with. */
export const pickFacts = () => ({ userDataDir: getUserDataDir(), workspace: workspaceToPlace() })

/** Judges a picked folder, made first where that is wished. `unmake` takes away what this made, while it is empty. */
export function checkPicked({ makeFirst, target }: { makeFirst: boolean; target: string }): { verdict: FolderVerdict; unmake: () => void } {
  const check = { ...pickFacts(), target }
  const isNew = makeFirst && path.isAbsolute(target) && !isNameTaken(target)
  if (!isNew) return { verdict: checkMoveTarget(check), unmake() {} }
  // Nothing is made where the folder would be refused.
  const verdict = checkNewFolderTarget(check)
  if (verdict.kind === 'refused') return { verdict, unmake() {} }
  try {
    mkdirSync(target)
  } catch {
    // The check says why it is not there.
    return { verdict: checkMoveTarget(check), unmake() {} }
  }
  const unmake = () => {
    try {
      rmdirSync(target)
    } catch {
      // Somebody put something into it.
    }
  }
  return { verdict: checkMoveTarget(check), unmake }
}

/** Refuses a folder that does not answer in time. To be asked before any look at it that the main thread waits for. */
export async function whyNoAnswer(target: string): Promise<RefusedFolder | undefined> {
  const reached = await reachWorkspaceRecord(target)
  return reached.kind === 'lost' && reached.reason === 'slow' ? { kind: 'refused', reason: 'slow' } : undefined
}
