import path from 'node:path'
import { lockHolder, takeLockFile, type HeldFile } from '@tesselwick/shared/processes/lock-file.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const markFile = (folder: string) => path.join(folder, WORKSPACE_MACHINE_ENTRIES.openMark)

let own: HeldFile | undefined

/**
 * Marks a machine folder as opened by this process. The first process keeps the mark. A second one that opens the same workspace reads it,
 * and writes its records under an id of its own.
 */
export function markWorkspaceOpen(machineDir: string): void {
  own ??= takeLockFile(markFile(machineDir))
}

export function releaseOpenMark(): void {
  own?.release()
  own = undefined
}

/** Returns the id of another running process that has the folder open, or null. A copy of an open folder doesn't count as open. */
export function openElsewhereBy(folder: string): number | null {
  const holder = lockHolder(markFile(folder))
  return holder === undefined || holder === process.pid ? null : holder
}
