import { startSettling } from '@tesselwick/workspace/lib/chats/settling.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { startWakes } from '../wakes/start-wakes.ts'

type Started = { workspaceConfig: WorkspaceConfig; workspaceRef: WorkspaceActorRef }

/** Follows the agents' turns while the workspace is open. Returns a function that stops it. */
export type RunFollower = (started: Started) => () => void

/**
 * Starts everything that follows the agents' turns. From now on, chats settle and news wakes them. Titles, suggestions and rating cards
 * join as followers. This is the last step of opening a workspace. Returns a function that stops it all.
 */
export function startRun(started: Started, followers: readonly RunFollower[] = []): () => void {
  const stops = [startSettling, startWakes, ...followers].map((start) => start(started))
  return () => {
    for (const stop of stops) stop()
  }
}
