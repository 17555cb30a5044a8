import { realpathSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

/** Folders in which nobody would undo anything: what chats' programs download, and their temporary files. */
export function placesNotKept(): string[] {
  const { workspaceMachineDir } = getWorkspaceConfig()
  if (known?.of !== workspaceMachineDir) {
    const { chatTemp, chatTools } = WORKSPACE_MACHINE_ENTRIES
    known = { of: workspaceMachineDir, places: [chatTemp, chatTools].map((name) => path.join(realPath(workspaceMachineDir), name)) }
  }
  return known.places
}
let known: { of: string; places: string[] } | undefined

function realPath(folder: string): string {
  try {
    return realpathSync.native(folder)
  } catch {
    // It isn't there yet.
    return folder
  }
}

export const isWorthKeeping = (real: string): boolean => !placesNotKept().some((folder) => isAtOrIn(folder, real))
