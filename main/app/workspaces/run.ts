import path from 'node:path'
import type { LostFolder } from '@tesselwick/shared/setup.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { isWithin } from './folder-checks/path-key.ts'
import type { ResolvedWorkspace } from './opening/choice.ts'

/** A workspace whose folders on this computer are ready. */
export type OpenedWorkspace = ResolvedWorkspace & {
  machineDir: string
  workFoldersDir: string
  /** Whether the workspace is the person's own on this computer and didn't come from somebody else. */
  isTrusted?: boolean
  /** Whether this computer has taken over what earlier versions kept in it. */
  isTakenOver?: boolean
  /** Whether this computer had no permission settings for it when it was opened. */
  isFirstTimeHere?: boolean
}

/** The computer has a place for its own data but no workspace, either on a first launch or because the workspace's folder is lost. */
export type UnplacedRun = { kind: 'unplaced'; id: string; machineDir: string; lost?: LostFolder }
export type PlacedRun = { kind: 'placed'; workspace: OpenedWorkspace }
export type StartedRun = {
  kind: 'started'
  workspace: OpenedWorkspace
  workspaceConfig: WorkspaceConfig
  workspaceRef: WorkspaceActorRef
}
export type WorkspaceRun = UnplacedRun | PlacedRun | StartedRun

let run: WorkspaceRun | undefined

/** Returns the state of this process's workspace. Throws before it is known. */
export function getWorkspaceRun(): WorkspaceRun {
  if (!run) throw new Error('No workspace is open')
  return run
}
export const hasWorkspaceRun = (): boolean => run !== undefined

export function beginRun(begun: UnplacedRun | PlacedRun): void {
  run = begun
}

/** Sets the workspace of this process after setup has found a folder for it. */
export function placeRun(workspace: OpenedWorkspace): void {
  if (getWorkspaceRun().kind === 'started') throw new Error('Another workspace has started already')
  run = { kind: 'placed', workspace }
}

/** Records that the workspace has started. */
export function markRunStarted(started: Pick<StartedRun, 'workspaceConfig' | 'workspaceRef'>): void {
  run = { kind: 'started', workspace: getResolvedWorkspace(), ...started }
}

/** Returns this process's workspace. Throws while it has no folder. */
export function getResolvedWorkspace(): OpenedWorkspace {
  const current = getWorkspaceRun()
  if (current.kind === 'unplaced') throw new Error('The workspace has no folder yet')
  return current.workspace
}

/** Returns this computer's folder for the workspace, even if the workspace itself has no folder yet. */
export function workspaceMachineDir(): string {
  const current = getWorkspaceRun()
  return current.kind === 'unplaced' ? current.machineDir : current.workspace.machineDir
}
export const workspaceKeysDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.keys)
/** The folder for what the workspace's guests store on this computer, besides their web storage. */
export const getBrowserSessionDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.browser)

/** Names the cookies and storage that the workspace's guests share. All workspaces of the app use the same browser. */
export const pagePartition = (): string => `persist:${path.basename(workspaceMachineDir())}`

/** Whether the workspace is still in the app's own folder and not in one that the person chose. */
export const workspaceInAppData = (): boolean => isWithin(getResolvedWorkspace().path, getUserDataDir())
