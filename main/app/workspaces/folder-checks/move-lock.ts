import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const LOOK_EVERY_MS = 100
/** A move of many files to another disk takes long, but a launch that shows nothing for longer looks broken. */
const MOVE_WAIT_MS = 60_000

/** Runs while no other process moves the workspace of this machine folder, for as long as that can be had. */
export function withMoveLock<Answer>(machineDir: string, run: () => Answer, waitMs: number = MOVE_WAIT_MS): Answer {
  try {
    mkdirSync(machineDir, { recursive: true })
  } catch {
    // A machine folder that cannot be written never stops a move.
  }
  return withLockFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.moveLock), { waitMs, lookEveryMs: LOOK_EVERY_MS }, run)
}
