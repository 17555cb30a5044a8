import { accessSync, constants, statfsSync } from 'node:fs'
import path from 'node:path'
import type { SetupState } from '../../../src/shared/setup-state.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { hasWorkspaceIdentity, readWorkspaceIdentity } from './identity.ts'
import { problemWith } from './opening/launch-verdict.ts'
import { readRegistry } from './registry/registry.ts'
import { getWorkspaceRun, hasWorkspaceRun, type LostFolder, type LostReason } from './run.ts'

export type OtherWorkspace = { id: string; name: string; path: string }
/** `others`: the workspaces that can be opened in its place, the last used first. */
export type LostWorkspace = LostFolder & { id: string; name: string; others: OtherWorkspace[] }

function lostHere(): { id: string; lost: LostFolder } | undefined {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  return run?.kind === 'unplaced' && run.lost ? { id: run.id, lost: run.lost } : undefined
}

export function readLostFolder(): LostWorkspace | null {
  const found = lostHere()
  if (!found) return null
  const { id, lost } = found
  const others = readRegistry(getUserDataDir())
    .workspaces.filter((entry) => entry.id !== id && hasWorkspaceIdentity(entry.path) && !problemWith(entry.path))
    .toSorted((one, other) => (other.lastOpenedAt ?? 0) - (one.lastOpenedAt ?? 0))
  return {
    ...lost,
    id,
    name: path.basename(lost.path),
    others: others.map((entry) => ({ id: entry.id, name: readWorkspaceIdentity(entry.path).name, path: entry.path })),
  }
}

/** Whether the folder can be opened by now, or why not. */
export function reachLostFolder(): { kind: 'ready' } | { kind: 'lost'; reason: LostReason } {
  const folder = lostHere()?.lost.path ?? ''
  const reason = problemWith(folder)?.reason ?? (isWritable(folder) ? undefined : 'unwritable')
  return reason ? { kind: 'lost', reason } : { kind: 'ready' }
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK)
    return statfsSync(folder).bavail > 0
  } catch {
    // Its disk may only be read.
    return false
  }
}

/** For the window that says so in the workspace's place; nothing while there is a workspace, or none was lost. */
export function lostFolderState(): SetupState | undefined {
  const found = lostHere()
  if (!found) return undefined
  const facts = {
    hasTesselwickAccount: false,
    hasOwnAI: false,
    hasUsableAI: false,
    notificationsAskable: false,
    hasWorkspace: false,
    folderSettled: false,
    hasChats: false,
    lostFolder: found.lost.path,
    testedBefore: false,
  }
  return { step: null, back: null, isNewStepOnly: false, facts }
}
