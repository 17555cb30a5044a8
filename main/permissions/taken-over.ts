import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

/** In this computer's permission settings for a workspace, once a launch has taken over what earlier versions kept there of rights. */
export const TAKEN_OVER_MARK = 'projectFoldersMoved'
/** In the machine folder while what belongs to this computer moves there: which places were free for it. */
export const MOVING_MARKER = 'moving.json'

/**
 * Whether a workspace has nothing more to give this computer: what earlier versions kept in it of keys, rights and settings is taken over
 * once, and again only where that was cut off. Whatever comes there later is an agent's or another computer's.
 */
export function isTakenOver(machineDir: string): boolean {
  const read = readJsonRecordSync(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.permissions))
  const hasMark = read.kind === 'unreadable' || (read.kind === 'read' && read.record[TAKEN_OVER_MARK] === true)
  return hasMark && !existsSync(path.join(machineDir, MOVING_MARKER))
}
