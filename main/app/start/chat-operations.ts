import {
  chatRecordTitle,
  isFiledByUser,
  renameChat,
  setChatArchived,
  setChatProject,
  setChatStarred,
} from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { chatById, listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { publisher } from '../../base/publisher.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import type { ChatOperations } from '../../agent-tools/chat-commands/chat-operations.ts'
import { recordChatChange } from '../../agent-tools/chat-commands/turn-chat-changes.ts'

/** Archives a chat and tells everybody who keeps something open for it. */
export async function archiveChatAndTabs(id: ChatId): Promise<boolean> {
  const isWritten = await setChatArchived(id, true)
  if (isWritten) publisher.publish('chat.archived', { id })
  return isWritten
}

/** What the agent's chat commands can do with the open workspace's chats. */
export const chatOperations: ChatOperations = {
  listChats,
  chatById,
  chatRecordTitle,
  listProjects,
  archiveChatAndTabs,
  unarchiveChat: (id) => setChatArchived(id, false),
  renameChat,
  setChatStarred,
  setChatProject: (id, project, { byUser = false } = {}) => setChatProject(id, project, { byAgent: !byUser }),
  isFiledByUser,
  recordChatChange,
}
