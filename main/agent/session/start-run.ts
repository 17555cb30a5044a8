import { startSettling } from '@tesselwick/workspace/lib/chats/settling.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { startWakes } from '../wakes/start-wakes.ts'

type Started = { workspaceConfig: WorkspaceConfig; workspaceRef: WorkspaceActorRef }

/** Something that follows the agents' turns for as long as the workspace is open. Answers what ends it. */
export type RunFollower = (started: Started) => () => void

/**
 * Begins everything that follows the agents' turns: chats settle from now on, and news wakes them.
 * Titles, suggestions and rating cards join as followers. The last step of a workspace's start; answers what ends it all.
 */
export function startRun(started: Started, followers: readonly RunFollower[] = []): () => void {
  const stops = [startSettling, startWakes, ...followers].map((start) => start(started))
  return () => {
    for (const stop of stops) stop()
  }
}
