import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isStillRunning } from '../../launch/running-process.ts'
import { readLockFile, removeLeftLock, sleepSync, takeLockFile, type HeldFile } from '../lock-file.ts'

const LOOK_EVERY_MS = 100
/** A move of many files to another disk takes long, but a launch that shows nothing for longer looks broken. */
const MOVE_WAIT_MS = 60_000
/** A lock that is still being written names nobody yet. */
const WRITTEN_WITHIN_MS = 2000

/** Runs while no other process moves the workspace of this machine folder, for as long as that can be had. */
export function withMoveLock<Answer>(machineDir: string, run: () => Answer, waitMs: number = MOVE_WAIT_MS): Answer {
  const held = takeMoveLock(machineDir, waitMs)
  try {
    return run()
  } finally {
    held?.release()
  }
}

function takeMoveLock(machineDir: string, waitMs: number): HeldFile | undefined {
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.moveLock)
  const deadline = performance.now() + waitMs
  try {
    mkdirSync(machineDir, { recursive: true })
    for (;;) {
      const held = takeLockFile(file, String(process.pid))
      if (held) return held
      const other = readLockFile(file)
      if (other && !hasLiveHolder(other)) removeLeftLock(file, other)
      else if (performance.now() > deadline) return undefined
      else sleepSync(LOOK_EVERY_MS)
    }
  } catch {
    // A machine folder that cannot be written never stops a move.
    return undefined
  }
}

function hasLiveHolder({ text, mtimeMs }: { text: string; mtimeMs: number }) {
  if (!text) return Date.now() - mtimeMs < WRITTEN_WITHIN_MS
  const pid = Number(text)
  return Number.isInteger(pid) && pid > 0 && pid !== process.pid && isStillRunning(pid)
}
