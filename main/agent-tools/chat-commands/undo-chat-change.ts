import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ChatChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { ChatOperations } from './chat-operations.ts'
import { wasChosenByUser } from './turn-chat-changes.ts'

/** Undoes a change that a part tells of, unless somebody has changed the same thing since. Returns whether it did. */
export async function undoChatChange(chats: ChatOperations, change: ChatChange, partId: PartId): Promise<boolean> {
  const id = resolveChat(change.chat)
  const chat = id && (await chats.chatById(id))
  if (!chat) return false
  switch (change.field) {
    case 'title':
      return (await chats.chatRecordTitle(id)) === change.after && chats.renameChat(id, change.before)
    case 'archived':
      if (chat.archived !== change.after) return false
      return change.before ? chats.archiveChatAndTabs(id) : chats.unarchiveChat(id)
    case 'starred':
      return chat.starred === change.after && chats.setChatStarred(id, change.before)
    case 'project':
      if ((chat.project ?? null) !== change.after || !(await isThere(chats, change.before))) return false
      return chats.setChatProject(id, change.before, { byUser: await wasChosenByUser(change, partId) })
  }
}

/** Whether a chat can be filed there: either under no project, or under one that isn't deleted. */
const isThere = async ({ listProjects }: ChatOperations, project: string | null) =>
  project === null || (await listProjects()).some(({ id, retired }) => id === project && !retired)
