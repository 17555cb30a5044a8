import type { WorkspaceActorRef } from '../../base/workspace-actor-ref.ts'

let running: WorkspaceActorRef | undefined

/** The agents of the open workspace, for commands that agents give. */
export function runningWorkspace(): WorkspaceActorRef {
  if (!running) throw new Error('No workspace is open')
  return running
}

export const setRunningWorkspace = (workspaceRef: WorkspaceActorRef | undefined): void => {
  running = workspaceRef
}
