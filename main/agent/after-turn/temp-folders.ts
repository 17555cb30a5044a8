import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatTimestamps } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { chatDir, chatTempDir, chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { removeTree } from '../../base/remove-tree.ts'
import type { WorkspaceActorRef } from '../../base/workspace-actor-ref.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { hideNamedInTemp, showNamedInTemp } from '../../shell/paths/named-in-temp.ts'

const KEPT_AT_REST_MS = 30 * 24 * 60 * 60_000
/** The first window and the first turn need the computer for themselves. */
const FIRST_LOOK_MS = 5 * 60_000
const LOOK_EVERY_MS = 6 * 60 * 60_000
const capture = captureFor('temp-folders')

type Workspace = { workspaceRef: Pick<WorkspaceActorRef, 'sessionsOf'> }

/** Looks after the chats' own temporary folders, until the answered function is called. */
export function startKeepingTempFolders({ workspaceRef }: Workspace): () => void {
  const look = () => void emptyRestedTempFolders({ workspaceRef }).catch(capture)
  let looks: NodeJS.Timeout | undefined
  const first = setTimeout(() => {
    look()
    looks = setInterval(look, LOOK_EVERY_MS).unref()
  }, FIRST_LOOK_MS).unref()
  const leave = publisher.subscribe('session.done', ({ id }) => showNamedInTemp(id))
  return () => {
    clearTimeout(first)
    clearInterval(looks)
    leave()
  }
}

/** Removes the temporary folders of chats that have rested for long, or are gone. The chat's next command makes its own again. */
export async function emptyRestedTempFolders({ now = Date.now(), workspaceRef }: Workspace & { now?: number }): Promise<void> {
  const folder = chatTempsDirIn(getWorkspaceConfig().workspaceMachineDir)
  // There is none before the first command of a chat.
  for (const name of await readdir(folder).catch(() => [])) {
    const chatId = ChatIdSchema.safeParse(name).data
    const isThere = chatId !== undefined && resolveChat(chatId) !== undefined
    if (isThere && workspaceRef.sessionsOf(chatId).some(({ active }) => active)) continue
    const usedAt = (await stat(path.join(folder, name))).mtimeMs
    const movedAt = isThere ? (await chatTimestamps({ id: chatId, dir: chatDir(chatId) })).updatedAt.getTime() : usedAt
    if (chatId && now - Math.max(usedAt, movedAt) >= KEPT_AT_REST_MS) await removeTempFolder(chatId)
  }
}

export async function removeTempFolder(chatId: ChatId): Promise<void> {
  hideNamedInTemp(chatId)
  await removeTree(chatTempDir(chatId))
}
