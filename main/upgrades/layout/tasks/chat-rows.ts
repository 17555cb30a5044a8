/*
 * Turns a task's messages into the key and value rows of a chat store. The session's row comes
 * first, then each message's row followed by its parts, whose metadata repeats the session and
 * message ids. Files are stored as given, so callers convert them beforehand.
 */
import { UNKNOWN_MODEL_ID } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { StoreId, type MessageId, type PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { StorageKey } from '../../old-chat-store/keys.ts'
import type { ChatDbSession } from '../../old-chat-store/read.ts'
import { writeStoreRowsSync } from '../../old-chat-store/store.ts'

/** A message of a task, with its texts and files. */
export type TaskMessage = {
  id: MessageId
  role: string
  createdAt: Date
  metadata: Record<string, unknown>
  texts: { id: PartId; text: string }[]
  files: unknown[]
}

/** Writes the store of a chat that was a task to a new file: the session, then each message with its parts. */
export function writeChatRows(file: string, session: ChatDbSession, messages: readonly TaskMessage[]): void {
  const rows = [{ key: StorageKey.session(session.id), value: session }, ...messages.flatMap((message) => rowsOf(session, message))]
  writeStoreRowsSync(file, rows, { isNew: true })
}

function rowsOf({ id: sessionId }: ChatDbSession, { createdAt, files, id, metadata, role, texts }: TaskMessage) {
  const known = { createdAt, sessionId }
  const isPerson = role === 'user'
  // Old metadata is untyped: a missing or non-string id becomes the unknown one, while an empty
  // string stays.
  const named = (value: unknown) => (typeof value === 'string' ? value : UNKNOWN_MODEL_ID)
  const reply = {
    finishedAt: createdAt,
    finishReason: 'stop',
    modelId: named(metadata.modelId),
    providerId: named(metadata.providerId),
  }
  // Any role but `user` is stored as `assistant`. Of the old metadata, only a reply's model and
  // provider ids carry over.
  const message = { id, role: isPerson ? 'user' : 'assistant', metadata: isPerson ? known : { ...known, ...reply } }
  const partKey = (part: PartId) => StorageKey.part(sessionId, id, part)
  const rows: { key: string; value: unknown }[] = [{ key: StorageKey.message(sessionId, id), value: message }]
  for (const { id: part, text } of texts) {
    const partMetadata = { ...known, endedAt: createdAt, id: part, messageId: id }
    rows.push({ key: partKey(part), value: { type: 'text', text, state: 'done', metadata: partMetadata } })
  }
  // All files share one part, which needs a new id because only texts bring theirs. Two texts and
  // three files give four rows: message, two texts, attachments.
  if (files.length) {
    const part = StoreId.newPartId()
    rows.push({ key: partKey(part), value: { type: 'data-attachments', data: { files }, metadata: { ...known, id: part, messageId: id } } })
  }
  return rows
}
