import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

/**
 * Set in this computer's permission settings for a workspace after a launch has imported the permissions that earlier versions kept there.
 */
export const TAKEN_OVER_MARK = 'projectFoldersMoved'
/** A file in the machine folder while this computer's data moves there. Lists the places that were free for it. */
export const MOVING_MARKER = 'moving.json'

/**
 * Whether this computer has taken everything from a workspace that earlier versions kept there: keys, permissions and settings. This is
 * done once, and repeated only if it was interrupted. Anything that appears there later comes from an agent or another computer.
 */
export function isTakenOver(machineDir: string): boolean {
  const read = readJsonRecordSync(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.permissions))
  const hasMark = read.kind === 'unreadable' || (read.kind === 'read' && read.record[TAKEN_OVER_MARK] === true)
  return hasMark && !existsSync(path.join(machineDir, MOVING_MARKER))
}
