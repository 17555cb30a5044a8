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
import { z } from 'zod'
import { COMPOSE_KEY, STAGED_ASKS_KEY } from '../../../src/shared/kept-files.ts'
import { chatOfHref } from '../../../src/shared/screen-routes.ts'
import { publisher } from '../../base/publisher.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import { hasOpenAsks } from '../../agent-tools/asks/open-asks.ts'
import type { ChatOperations } from '../../agent-tools/chat-commands/chat-operations.ts'
import { recordChatChange } from '../../agent-tools/chat-commands/turn-chat-changes.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'
import { hasUnsentReply } from './unsent-replies.ts'

/** Archives a chat and tells everybody who keeps something open for it. */
export async function archiveChatAndTabs(id: ChatId): Promise<boolean> {
  const isWritten = await setChatArchived(id, true)
  if (isWritten) publisher.publish('chat.archived', { id })
  return isWritten
}

/** Whether the person wrote a reply, or comments on files for it, that they haven't sent. */
const hasUnsentWords = (id: ChatId): boolean =>
  hasUnsentReply(id) || keptState.membersOf(STAGED_ASKS_KEY).some((comment) => CommentForChatSchema.safeParse(comment).data === id)
const CommentForChatSchema = z.object({ destination: z.object({ chatId: z.string() }) }).transform(({ destination }) => destination.chatId)

function isUpInWindow(id: ChatId): boolean {
  const windows = hasAppWindows() ? getAppWindows() : undefined
  return windows?.list().some((window) => chatOfHref(windows.hrefUpIn(window) ?? '') === id || floatsIn(windows.idOf(window), id)) ?? false
}

/** Whether a chat is in a small window above the screens of a window. */
function floatsIn(windowId: string | undefined, id: ChatId): boolean {
  const floats = windowId === undefined ? undefined : keptState.getWindowKeptState(windowId, COMPOSE_KEY)
  return Array.isArray(floats) && floats.some((float) => FloatingChatSchema.safeParse(float).data?.chatId === id)
}
const FloatingChatSchema = z.object({ kind: z.literal('chat'), chatId: z.string() })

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
  hasOpenAsks,
  hasUnsentWords,
  isUpInWindow,
  recordChatChange,
}
