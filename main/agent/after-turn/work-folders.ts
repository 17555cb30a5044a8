import path from 'node:path'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { readdirSync, rmdirSync, rmSync } from '../../base/files/own-data.ts'
import { publisher } from '../../base/publisher.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { listChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'

/** Removes the work folders in which a chat left nothing. Call the returned function to stop. */
export function startReapingWorkFolders({ workspaceRef }: { workspaceRef: WorkspaceActorRef }): () => void {
  return publisher.subscribe('chat.settled', ({ id }) => void reapWorkDir(id, workspaceRef))
}

/**
 * Removes the chat's work folder if it is empty and nothing in the chat is running. Returns whether it did. This is synchronous, so that no
 * session can start in between. The chat's next command recreates the folder.
 */
export function reapWorkDir(chatId: ChatId, workspaceRef: Pick<WorkspaceActorRef, 'isBeingTrashed' | 'sessionsOf'>): boolean {
  if (!resolveChat(chatId) || workspaceRef.isBeingTrashed(chatId)) return false
  if (workspaceRef.sessionsOf(chatId).some(({ active }) => active)) return false
  if (listChatBackgroundProcesses(chatId).some(({ status }) => status === 'running')) return false
  return removeIfEmpty(workDir(chatId))
}

/** Removes a folder that is empty except for files that file managers leave behind. */
function removeIfEmpty(folder: string): boolean {
  try {
    const names = readdirSync(folder)
    if (!names.every(isFileManagerRecord)) return false
    for (const name of names) rmSync(path.join(folder, name))
    rmdirSync(folder)
    return true
  } catch {
    return false
  }
}
