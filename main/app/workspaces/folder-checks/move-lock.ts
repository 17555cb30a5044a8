import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { withLockFile } from '@tesselwick/shared/processes/lock-file.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const LOOK_EVERY_MS = 100
/** Moving many files to another disk takes long, but a launch that shows nothing for longer than this looks broken. */
const MOVE_WAIT_MS = 60_000

/** Runs a function while no other process can move the workspace of this machine folder. If the lock isn't free in time, runs it anyway. */
export function withMoveLock<Answer>(machineDir: string, run: () => Answer, waitMs: number = MOVE_WAIT_MS): Answer {
  try {
    mkdirSync(machineDir, { recursive: true })
  } catch {
    // An unwritable machine folder must not prevent a move.
  }
  return withLockFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.moveLock), { waitMs, lookEveryMs: LOOK_EVERY_MS }, run)
}
