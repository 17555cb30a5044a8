import { sessionOfChat } from '../chats/chat-index.ts'
import { ChatReads } from '../chats/chat-reads.ts'
import { saveMark } from '../chats/marks.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionRow } from '../records/write/session-row.ts'

// What the person, or an agent for them, does to a chat in the list. Each answers whether it was written.

const marked = (chatId: ChatId, change: (row: SessionRow) => Partial<SessionRow>) =>
  saveMark(chatId, (row) => ({ ...row, ...change(row) }) as SessionRow)
const since = (isSet: boolean, before: Date | undefined) => (isSet ? (before ?? new Date()) : undefined)

export const setChatArchived = (chatId: ChatId, archived: boolean): Promise<boolean> =>
  marked(chatId, ({ archivedAt }) => ({ archivedAt: since(archived, archivedAt) }))

export const setChatStarred = (chatId: ChatId, starred: boolean): Promise<boolean> =>
  marked(chatId, ({ starredAt }) => ({ starredAt: since(starred, starredAt) }))

/** Files the chat under a project, or with null under none. */
export const setChatProject = (chatId: ChatId, project: string | null, { byAgent = false } = {}): Promise<boolean> =>
  marked(chatId, () => ({ project: project ?? undefined, projectByAgent: byAgent && project !== null ? true : undefined }))

/** Gives the chat the person's own title, which the app never changes again. */
export const renameChat = (chatId: ChatId, title: string): Promise<boolean> =>
  marked(chatId, () => ({ title, titleByApp: undefined, titleSettledAt: new Date() }))

/** Notes that something in the chat is new to the person, unless that is noted already, or that they want to find it unread. */
export const markChatUnread = (chatId: ChatId, { byUser = false } = {}): Promise<boolean> =>
  marked(chatId, ({ unreadAt }) => ({ unreadAt: unreadAt ?? new Date(), ...(byUser && { unreadByUser: true }) }))

export const markChatRead = (chatId: ChatId): Promise<boolean> => marked(chatId, () => ({ unreadAt: undefined, unreadByUser: undefined }))

/** The title on the chat's record, also where the list shows another. */
export const chatRecordTitle = async (chatId: ChatId): Promise<string | undefined> => (await recordOf(chatId))?.title

/** Whether the person filed the chat where it is, and no agent for them. */
export async function isFiledByUser(chatId: ChatId): Promise<boolean> {
  const record = await recordOf(chatId)
  return record?.project !== undefined && !record.projectByAgent
}

async function recordOf(chatId: ChatId): Promise<SessionRow | undefined> {
  const sessionId = sessionOfChat(chatId)
  const session = sessionId && (await ChatReads.session({ chatId, sessionId }))
  return session?.ok ? session.value : undefined
}
