import path from 'node:path'
import type { LostFolder } from '@tesselwick/shared/setup.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { isWithin } from './folder-checks/path-key.ts'
import type { ResolvedWorkspace } from './opening/choice.ts'

/** A workspace with its folders on this computer settled. */
export type OpenedWorkspace = ResolvedWorkspace & {
  machineDir: string
  /** The chats' work folders. */
  workFoldersDir: string
  /** Whether it is the person's own here, and not a folder that came from someone else. */
  isTrusted?: boolean
  /** Whether this computer has taken over what earlier versions kept in it. */
  isTakenOver?: boolean
  /** Whether this computer had no permission settings for it when it was opened. */
  isFirstTimeHere?: boolean
}

/** There is a place for this computer's data, but no workspace yet: on a first launch, or because its folder is lost. */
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

/** The one workspace of this process. */
export function getWorkspaceRun(): WorkspaceRun {
  if (!run) throw new Error('No workspace is open')
  return run
}
export const hasWorkspaceRun = (): boolean => run !== undefined

export function beginRun(begun: UnplacedRun | PlacedRun): void {
  run = begun
}

/** Makes a workspace that setup found a folder for the one that this process runs. */
export function placeRun(workspace: OpenedWorkspace): void {
  if (getWorkspaceRun().kind === 'started') throw new Error('Another workspace has started already')
  run = { kind: 'placed', workspace }
}

/** Notes that the placed workspace has started. */
export function startedRun(started: Pick<StartedRun, 'workspaceConfig' | 'workspaceRef'>): void {
  run = { kind: 'started', workspace: getResolvedWorkspace(), ...started }
}

/** The workspace that this process runs; throws while it has none. */
export function getResolvedWorkspace(): OpenedWorkspace {
  const current = getWorkspaceRun()
  if (current.kind === 'unplaced') throw new Error('The workspace has no folder yet')
  return current.workspace
}

/** This computer's own folder for the workspace, also while that has no folder yet. */
export function workspaceMachineDir(): string {
  const current = getWorkspaceRun()
  return current.kind === 'unplaced' ? current.machineDir : current.workspace.machineDir
}
export const workspaceKeysDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.keys)
/** What the pages of the workspace keep on this computer besides their storage. */
export const getBrowserSessionDir = (): string => path.join(workspaceMachineDir(), WORKSPACE_MACHINE_ENTRIES.browser)

/** Names the cookies and storage that the workspace's web pages share, within the browser that all workspaces of the app have. */
export const pagePartition = (): string => `persist:${path.basename(workspaceMachineDir())}`

/** Whether the workspace still lies where the app put it, not where the person chose. */
export const workspaceInAppData = (): boolean => isWithin(getResolvedWorkspace().path, getUserDataDir())
