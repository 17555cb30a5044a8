/*
 * Starts the background jobs for chats at rest and joins their stop functions into one. The two
 * save calls run once, at the start, and aren't waited for, while the other jobs go on until the
 * returned function is called.
 */
import { saveCutOffChatChanges } from '../../agent-tools/chat-commands/turn-chat-changes.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { saveCutOffSetups } from '../turn-changes/of-turns.ts'
import { startRatingCards } from './rating-cards.ts'
import { startNextMessageSuggestions, type SuggestionOptions } from './next-message.ts'
import { startKeepingProgramFolders } from './program-folders.ts'
import { startTitles } from './titles/titles.ts'
import { startReapingWorkFolders } from './work-folders.ts'

/** Starts everything that happens after a chat settles. Returns a function that stops it. */
export function startAfterTurn({ workspaceRef, ...suggesting }: SuggestionOptions & { workspaceRef: WorkspaceActorRef }): () => void {
  void saveCutOffSetups()
  void saveCutOffChatChanges()
  // Every entry must be a stop function, because the returned function calls each of them.
  const stops = [
    startTitles(),
    startNextMessageSuggestions(suggesting),
    startRatingCards(),
    startReapingWorkFolders({ workspaceRef }),
    startKeepingProgramFolders({ workspaceRef }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
