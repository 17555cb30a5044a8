import { sessionOfChat } from '../chats/chat-index.ts'
import { ChatReads } from '../chats/chat-reads.ts'
import { saveMark } from '../chats/marks.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionRow } from '../records/write/session-row.ts'

// Changes to a chat in the list, made by the person or by an agent on their behalf. Each function returns whether the change was written to
// disk.

const marked = (chatId: ChatId, change: (row: SessionRow) => Partial<SessionRow>) =>
  saveMark(chatId, (row) => ({ ...row, ...change(row) }) as SessionRow)
const since = (isSet: boolean, before: Date | undefined) => (isSet ? (before ?? new Date()) : undefined)

export const setChatArchived = (chatId: ChatId, archived: boolean): Promise<boolean> =>
  marked(chatId, ({ archivedAt }) => ({ archivedAt: since(archived, archivedAt) }))

export const setChatStarred = (chatId: ChatId, starred: boolean): Promise<boolean> =>
  marked(chatId, ({ starredAt }) => ({ starredAt: since(starred, starredAt) }))

/** Moves the chat to a project, or out of any project with null. */
export const setChatProject = (chatId: ChatId, project: string | null, { byAgent = false } = {}): Promise<boolean> =>
  marked(chatId, () => ({
    project: project ?? undefined,
    projectByAgent: byAgent && project !== null ? true : undefined,
    formerProject: undefined,
  }))

/** Takes the chat out of a project that is being deleted, in such a way that `returnToProject` can put it back. */
export const leaveDeletedProject = (chatId: ChatId): Promise<boolean> =>
  marked(chatId, ({ formerProject, project }) => ({ project: undefined, formerProject: project ?? formerProject }))

/** Files the chat under the deleted project that it was in, unless it was filed elsewhere since. */
export const returnToProject = (chatId: ChatId, project: string): Promise<boolean> =>
  marked(chatId, ({ formerProject }) => (formerProject === project ? { project, formerProject: undefined } : {}))

/** Gives the chat a title chosen by the person. The app never changes it again. */
export const renameChat = (chatId: ChatId, title: string): Promise<boolean> =>
  marked(chatId, () => ({ title, titleByApp: undefined, titleSettledAt: new Date() }))

/** Marks the chat unread, unless it already is. `byUser`: the person marked it, rather than something new in it. */
export const markChatUnread = (chatId: ChatId, { byUser = false } = {}): Promise<boolean> =>
  marked(chatId, ({ unreadAt }) => ({ unreadAt: unreadAt ?? new Date(), ...(byUser && { unreadByUser: true }) }))

export const markChatRead = (chatId: ChatId): Promise<boolean> => marked(chatId, () => ({ unreadAt: undefined, unreadByUser: undefined }))

/** The title in the chat's record. The list may show a different one. */
export const chatRecordTitle = async (chatId: ChatId): Promise<string | undefined> => (await recordOf(chatId))?.title

/** Whether the person chose the chat's project themselves, rather than an agent for them. */
export async function isFiledByUser(chatId: ChatId): Promise<boolean> {
  const record = await recordOf(chatId)
  return record?.project !== undefined && !record.projectByAgent
}

async function recordOf(chatId: ChatId): Promise<SessionRow | undefined> {
  const sessionId = sessionOfChat(chatId)
  const session = sessionId && (await ChatReads.session({ chatId, sessionId }))
  return session?.ok ? session.value : undefined
}
