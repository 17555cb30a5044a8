import { mkdirSync, rmdirSync } from 'node:fs'
import path from 'node:path'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import type { DiskRefusal } from '@tesselwick/shared/refusing-disk.ts'
import { diskRefusalOf } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { getUserDataDir } from '../../launch/user-data-folder.ts'
import {
  checkMoveTarget,
  checkNewFolderTarget,
  type FolderVerdict,
  type MovedWorkspace,
  type RefusedFolder,
} from '../folder-checks/move-checks.ts'
import { getWorkspaceRun } from '../run.ts'
import { reachWorkspaceRecord } from './reach-record.ts'

/** Returns the workspace for which a window picks a folder. On a first launch it has none yet. */
function workspaceToPlace(): MovedWorkspace {
  const run = getWorkspaceRun()
  return run.kind === 'unplaced' ? { id: run.id } : run.workspace
}

/** Returns the facts that every check of a picked folder needs. */
export const pickFacts = () => ({ userDataDir: getUserDataDir(), workspace: workspaceToPlace() })

/** Checks a picked folder, and creates it first if asked to. `unmake` removes the created folder if it is still empty. */
export function checkPicked({ makeFirst, target }: { makeFirst: boolean; target: string }): { verdict: FolderVerdict; unmake: () => void } {
  const check = { ...pickFacts(), target }
  const isNew = makeFirst && path.isAbsolute(target) && !isThere(target)
  if (!isNew) return { verdict: checkMoveTarget(check), unmake() {} }
  // Don't create a folder that would be refused.
  const verdict = checkNewFolderTarget(check)
  if (verdict.kind === 'refused') return { verdict, unmake() {} }
  try {
    mkdirSync(target)
  } catch (error) {
    return { verdict: refusedWrite(error) ?? checkMoveTarget(check), unmake() {} }
  }
  const unmake = () => {
    try {
      rmdirSync(target)
    } catch {
      // Somebody has put something into the folder.
    }
  }
  return { verdict: checkMoveTarget(check), unmake }
}

const REFUSED_WRITES: Partial<Record<DiskRefusal, 'full' | 'unwritable'>> = {
  full: 'full',
  'read-only': 'unwritable',
  forbidden: 'unwritable',
}

/** Why nothing could be written to a folder, if its disk or its permissions are the reason. */
export function refusedWrite(error: unknown): RefusedFolder | undefined {
  const refusal = diskRefusalOf(error)
  const reason = refusal && REFUSED_WRITES[refusal]
  return reason && { kind: 'refused', reason }
}

/** Refuses a folder that doesn't answer in time. Call this before anything that reads the folder synchronously. */
export async function whyNoAnswer(target: string): Promise<RefusedFolder | undefined> {
  const reached = await reachWorkspaceRecord(target)
  return reached.kind === 'lost' && reached.reason === 'slow' ? { kind: 'refused', reason: 'slow' } : undefined
}
