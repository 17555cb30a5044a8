import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { ChatOrder } from '../../ids/chat-order.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId, type MessageId, type SessionId } from '../../ids/store-id.ts'
import type { SessionMessage, SessionMessageRecord } from '../../session-message/message.ts'
import type { PartMetadata, TextPart, ToolPart } from '../../session-message/part.ts'
import { chat, newFolder } from '../chat-records.fixture.ts'
import { ChatRecords, type ChatRecordsOptions } from './chat-records.ts'
import type { PartIds } from './current-part.ts'

// Chats for tests of the code that writes them, with one folder for each computer.

type Computer = Partial<ChatRecordsOptions> & { folder?: string }

/** A computer's records of the test chat, in its own folder or a shared one. */
export function createComputer({ folder = newFolder(), device = newDeviceId(), ...options }: Computer = {}) {
  const errors: unknown[] = []
  const open = (more: Partial<ChatRecordsOptions> = {}) =>
    new ChatRecords({
      app: '2.0.0',
      device,
      dirOf: (id) => path.join(folder, id),
      onError: (error) => errors.push(error),
      ...options,
      ...more,
    })
  const dir = path.join(folder, chat)
  return { device, dir, folder, errors, records: open(), open }
}

export async function startedSession(records: ChatRecords, id: SessionId = StoreId.newSessionId()): Promise<SessionId> {
  await records.startSession(chat, { id, createdAt: new Date(), startedAs: 'Plans' })
  return id
}

export function metadataOf(sessionId: SessionId, messageId: MessageId, createdAt = new Date()): PartMetadata {
  return { id: StoreId.newPartId(), createdAt, messageId, sessionId }
}

export const words = (metadata: PartMetadata, text: string, state: TextPart['state'] = 'done'): TextPart => ({
  type: 'text',
  text,
  state,
  metadata,
})

export const call = (metadata: PartMetadata, more: Partial<ToolPart> = {}): ToolPart => ({
  type: 'tool-bash',
  toolCallId: metadata.id,
  state: 'input-available',
  input: { command: 'ls' },
  metadata,
  ...more,
})

/** A message with these texts, one part for each. With the chat's order, it comes last there. */
export function messageOf(
  sessionId: SessionId,
  texts: readonly string[],
  role: SessionMessageRecord['role'] = 'user',
  order?: ChatOrder,
): SessionMessage {
  const id = StoreId.newMessageId(order)
  const createdAt = new Date()
  return { id, role, metadata: { createdAt, sessionId }, parts: texts.map((text) => words(metadataOf(sessionId, id, createdAt), text)) }
}

export const idsOf = ({ metadata: { id, messageId, sessionId } }: { metadata: PartMetadata }): PartIds => ({
  messageId,
  partId: id,
  sessionId,
})

/** The chat's record files by name, with the types of their records. */
export function kindsIn(dir: string): Record<string, string[]> {
  const names = readdirSync(dir).filter((name) => name.endsWith('.jsonl'))
  return Object.fromEntries(names.map((name) => [name, linesIn(path.join(dir, name)).map(({ t }) => t)]))
}

export const linesIn = (file: string) =>
  readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as { t: string; [key: string]: unknown })

/** What a reader sees of the messages: their texts in order. */
export async function textsOf(records: ChatRecords, sessionId: SessionId): Promise<string[][]> {
  const read = await records.read(chat)
  const session = read.chat.sessions.find(({ id }) => id === sessionId)
  return (session?.messages ?? []).map(({ parts }) => parts.map((part) => (part.type === 'text' ? part.text : part.type)))
}
