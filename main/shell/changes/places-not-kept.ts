/*
 * Decides by its real path whether a changed file is worth an entry in the journal, which it isn't
 * at or below one of two folders of the workspace's machine directory.
 */
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { realPathOrSame } from '../../base/files/real-path.ts'

/** Folders in which nobody would undo anything: what chats' programs download, and their temporary files. */
export function placesNotKept(): string[] {
  const { workspaceMachineDir } = getWorkspaceConfig()
  // The resolved folders are reused until the configuration names another machine directory, so
  // that not every check has to resolve the path again.
  if (known?.of !== workspaceMachineDir) {
    const { chatTemp, chatTools } = WORKSPACE_MACHINE_ENTRIES
    known = { of: workspaceMachineDir, places: [chatTemp, chatTools].map((name) => path.join(realPathOrSame(workspaceMachineDir), name)) }
  }
  return known.places
}
let known: { of: string; places: string[] } | undefined

export const isWorthKeeping = (real: string): boolean => !placesNotKept().some((folder) => isAtOrIn(folder, real))
