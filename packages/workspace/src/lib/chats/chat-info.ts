import { unwrap } from '@tesselwick/shared/result.ts'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { DeviceId } from '../ids/device-id.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { FoldedSession } from '../records/fold/folded-chat.ts'
import type { SessionRow } from '../records/write/session-row.ts'
import { resolveChat, sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { isUntitledChatSessionTitle } from './session-titles.ts'
import { withChatRecords } from './with-chat-records.ts'

// Questions about a chat as a whole.

/** When the chat began and last changed. If it has no records yet, these are the folder's times. */
export async function chatTimestamps({ dir, id }: { id: ChatId; dir: string }): Promise<{ createdAt: Date; updatedAt: Date }> {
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
