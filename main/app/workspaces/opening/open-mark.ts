import path from 'node:path'
import { lockHolder, takeLockFile, type HeldFile } from '@tesselwick/shared/processes/lock-file.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const markFile = (folder: string) => path.join(folder, WORKSPACE_MACHINE_ENTRIES.openMark)

let own: HeldFile | undefined

/**
 * Marks a machine folder as open by this process. The first process keeps the mark: one that opens
 * the same workspace beside it reads who has it, and writes its records under an id of its own.
 */
export function markWorkspaceOpen(machineDir: string): void {
  own ??= takeLockFile(markFile(machineDir))
}

export function releaseOpenMark(): void {
  own?.release()
  own = undefined
}

/** The id of another live process that has the folder open, or null. A copy of an open folder is not open. */
export function openElsewhereBy(folder: string): number | null {
  const holder = lockHolder(markFile(folder))
  return holder === undefined || holder === process.pid ? null : holder
}
