import {
  chatRecordTitle,
  renameChat,
  setChatArchived,
  setChatProject,
  setChatStarred,
} from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { chatById, listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import type { ChatOperations } from '../../agent-tools/chat-commands/chat-operations.ts'
import { recordChatChange } from '../../agent-tools/chat-commands/turn-chat-changes.ts'

/** What the agent's chat commands do to the open workspace's chats. */
export const chatOperations: ChatOperations = {
  listChats,
  chatById,
  chatRecordTitle,
  listProjects,
  archiveChatAndTabs: (id) => setChatArchived(id, true),
  unarchiveChat: (id) => setChatArchived(id, false),
  renameChat,
  setChatStarred,
  setChatProject: (id, project) => setChatProject(id, project, { byAgent: true }),
  recordChatChange,
}
