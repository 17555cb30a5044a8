import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { FoldedSession } from '../records/fold/folded-chat.ts'
import type { SessionRow } from '../records/write/session-row.ts'
import { TypedError } from '../typed-error.ts'
import { folderOf, resolveChat, sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { isUntitledChatSessionTitle } from './session-titles.ts'
import { withChatRecords } from './with-chat-records.ts'

// What is asked of a chat as a whole.

type ChatInfo = {
  id: ChatId
  title: string
  createdAt: Date
  updatedAt: Date
  /** The model that the person chose in the chat. */
  modelURI?: string
}

/** The chat of an id that anybody may have typed. */
export async function getChatInfo(id: string): Promise<Result<ChatInfo, TypedError>> {
  if (!ChatIdSchema.safeParse(id).success) return fail(new TypedError.Parse('Invalid folder name'))
  const chatId = resolveChat(id)
  if (!chatId) return fail(noSuchChat(id))
  const dir = folderOf(chatId)
  try {
    await stat(dir)
    return await readChatInfo({ dir })
  } catch (error) {
    return fail(noSuchChat(id, error))
  }
}

const noSuchChat = (id: string, cause?: unknown) => new TypedError.NotFound(`No chat has the id ${id}.`, { cause })

/** The chat whose record folder this is. Rejects when the folder is gone. */
async function readChatInfo({ dir }: { dir: string }): Promise<Result<ChatInfo, TypedError>> {
  const parsed = ChatIdSchema.safeParse(path.basename(dir))
  if (!parsed.success) return fail(new TypedError.Parse('Invalid folder name', { cause: parsed.error }))
  const id = parsed.data
  const [times, session] = await Promise.all([chatTimestamps({ id, dir }), ownSession(id)])
  const modelURI = session?.settings.model?.value
  return ok({ ...times, id, title: session?.settings.title?.value.text ?? session?.startedAs ?? id, ...(modelURI && { modelURI }) })
}

/** When the chat began and last moved; its folder's times while it has no records of its own. */
export async function chatTimestamps({ dir, id }: { id: ChatId; dir: string }): Promise<Pick<ChatInfo, 'createdAt' | 'updatedAt'>> {
  const sessions = await ChatReads.sessions({ chatId: id, includeChildSessions: true })
  const own = sessions.ok ? sessions.value.find((session) => session.id === sessionOfChat(id)) : undefined
  if (sessions.ok && own) {
    const updatedAt = Math.max(...sessions.value.map((session) => session.updatedAt.getTime()))
    return { createdAt: own.createdAt, updatedAt: new Date(updatedAt) }
  }
  const { birthtime, mtime } = await stat(dir)
  return { createdAt: birthtime, updatedAt: mtime }
}

/** The chat's title, once it has one. */
export async function chatTitle(id: string): Promise<string | undefined> {
  const chatId = resolveChat(id)
  const sessionId = chatId && sessionOfChat(chatId)
  const session = sessionId && (await ChatReads.session({ chatId, sessionId }))
  return session?.ok && !isUntitledChatSessionTitle(session.value.title) ? session.value.title : undefined
}

/** The chat's own session and then its tasks'. Rejects when the records cannot be read. */
export async function chatSessions(chatId: ChatId): Promise<SessionRow[]> {
  const sessions = unwrap(await ChatReads.sessions({ chatId, includeChildSessions: true }))
  const own = sessionOfChat(chatId)
  return [...sessions.filter(({ id }) => id === own), ...sessions.filter(({ id }) => id !== own)]
}

/** Whether a session is the chat itself or a task that it started; nothing for one that the chat does not know. */
export async function sessionRole(chatId: ChatId, sessionId: SessionId): Promise<'chat' | 'task' | undefined> {
  const own = sessionOfChat(chatId)
  if (!own || own === sessionId) return own && 'chat'
  const session = await ChatReads.session({ chatId, sessionId })
  return session.ok && session.value.parentId === own ? 'task' : undefined
}

/** The model that the chat's picker is on, or nothing while none was chosen. */
export async function chatModelURI(chatId: ChatId): Promise<string | undefined> {
  return (await ownSession(chatId))?.settings.model?.value
}

/** The version of the app in which the chat began. */
export async function chatStartedWithApp(chatId: ChatId): Promise<string | undefined> {
  return (await ownSession(chatId))?.app
}

/** What one device notes of a chat besides its records, given the chat's record folder. */
export const chatStatePath = (recordFolder: string, device: DeviceId) => path.join(recordFolder, `state.${device}.json`)

/** The session that the chat is, as its records say; nothing when they cannot be read. */
async function ownSession(chatId: ChatId): Promise<FoldedSession | undefined> {
  const own = sessionOfChat(chatId)
  const read = own && (await withChatRecords(chatId, (records) => records.read(chatId)))
  return read?.ok ? read.value.chat.sessions.find(({ id }) => id === own) : undefined
}
