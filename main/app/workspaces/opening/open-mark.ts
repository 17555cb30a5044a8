import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { isStillRunning } from '../../launch/running-process.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { readLockFile, removeLeftLock, takeLockFile, type HeldFile, type LockFileState } from '../lock-file.ts'

const MarkSchema = z.object({
  pid: z.int().positive(),
  program: z.string().optional(),
  /** The folder that was marked: a copy of it is not open. */
  folder: z.string().optional(),
})
/** A mark that is still being written holds nothing yet. */
const WRITTEN_WITHIN_MS = 2000

const markFile = (folder: string) => path.join(folder, WORKSPACE_MACHINE_ENTRIES.openMark)

let own: HeldFile | undefined

/**
 * Marks a machine folder as open by this process. The first process keeps the mark: one that opens
 * the same workspace beside it reads who has it, and writes its records under an id of its own.
 */
export function markWorkspaceOpen(machineDir: string): void {
  if (own) return
  const file = markFile(machineDir)
  const mark = { pid: process.pid, program: path.basename(process.execPath), folder: machineDir }
  // A second try takes the place of a process that ended without letting go.
  for (let tries = 0; tries < 2; tries++) {
    own = takeLockFile(file, JSON.stringify(mark))
    if (own) return
    const found = readLockFile(file)
    if (found && isHeld(found, machineDir)) return
    if (found) removeLeftLock(file, found)
  }
}

export function releaseOpenMark(): void {
  own?.release()
  own = undefined
}

/** The id of another live process that has the folder open, or null. */
export function openElsewhereBy(folder: string): number | null {
  const found = readLockFile(markFile(folder))
  const pid = found && pidOf(found, folder)
  return pid !== undefined && pid !== process.pid && isHeld(found!, folder) ? pid : null
}

function isHeld(found: LockFileState, folder: string): boolean {
  if (!found.text) return Date.now() - found.mtimeMs < WRITTEN_WITHIN_MS
  const mark = markOf(found, folder)
  return mark !== undefined && mark.pid !== process.pid && isStillRunning(mark.pid, mark.program)
}

const pidOf = (found: LockFileState, folder: string) => markOf(found, folder)?.pid

function markOf({ text }: LockFileState, folder: string) {
  try {
    const mark = MarkSchema.parse(JSON.parse(text))
    return mark.folder === undefined || isSamePlace(mark.folder, folder) ? mark : undefined
  } catch {
    // Damaged, so it names nobody.
    return undefined
  }
}
