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

// Questions about a chat as a whole.

type ChatInfo = {
  id: ChatId
  title: string
  createdAt: Date
  updatedAt: Date
  /** The model that the person chose in the chat. */
  modelURI?: string
}

/** Information about the chat with this id, which may come from user input. */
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

/** Reads the information about the chat in a record folder. Rejects if the folder is gone. */
async function readChatInfo({ dir }: { dir: string }): Promise<Result<ChatInfo, TypedError>> {
  const parsed = ChatIdSchema.safeParse(path.basename(dir))
  if (!parsed.success) return fail(new TypedError.Parse('Invalid folder name', { cause: parsed.error }))
  const id = parsed.data
  const [times, session] = await Promise.all([chatTimestamps({ id, dir }), ownSession(id)])
  const modelURI = session?.settings.model?.value
  return ok({ ...times, id, title: session?.settings.title?.value.text ?? session?.startedAs ?? id, ...(modelURI && { modelURI }) })
}

/** When the chat began and last changed. If it has no records yet, these are the folder's times. */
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

export async function chatTitle(id: string): Promise<string | undefined> {
  const chatId = resolveChat(id)
  const sessionId = chatId && sessionOfChat(chatId)
  const session = sessionId && (await ChatReads.session({ chatId, sessionId }))
  return session?.ok && !isUntitledChatSessionTitle(session.value.title) ? session.value.title : undefined
}

/** The chat's own session, followed by those of its tasks. Rejects if the records can't be read. */
export async function chatSessions(chatId: ChatId): Promise<SessionRow[]> {
  const sessions = unwrap(await ChatReads.sessions({ chatId, includeChildSessions: true }))
  const own = sessionOfChat(chatId)
  return [...sessions.filter(({ id }) => id === own), ...sessions.filter(({ id }) => id !== own)]
}

/** Whether a session is the chat's own or that of one of its tasks. Undefined if it doesn't belong to the chat. */
export async function sessionRole(chatId: ChatId, sessionId: SessionId): Promise<'chat' | 'task' | undefined> {
  const own = sessionOfChat(chatId)
  if (!own || own === sessionId) return own && 'chat'
  const session = await ChatReads.session({ chatId, sessionId })
  return session.ok && session.value.parentId === own ? 'task' : undefined
}

/** The model selected in the chat, or undefined if none was chosen. */
export async function chatModelURI(chatId: ChatId): Promise<string | undefined> {
  return (await ownSession(chatId))?.settings.model?.value
}

/** The app's version when the chat began. */
export async function chatStartedWithApp(chatId: ChatId): Promise<string | undefined> {
  return (await ownSession(chatId))?.app
}

/** The file in a chat's record folder where one computer keeps what isn't part of the records. */
export const chatStatePath = (recordFolder: string, device: DeviceId) => path.join(recordFolder, `state.${device}.json`)

/** The chat's own session from its records. Undefined if they can't be read. */
async function ownSession(chatId: ChatId): Promise<FoldedSession | undefined> {
  const own = sessionOfChat(chatId)
  const read = own && (await withChatRecords(chatId, (records) => records.read(chatId)))
  return read?.ok ? read.value.chat.sessions.find(({ id }) => id === own) : undefined
}
