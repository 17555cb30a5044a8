import { UNKNOWN_MODEL_ID } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { idCreatedAt } from '@tesselwick/workspace/lib/ids/mint.ts'
import type { MessageId, PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { UNTITLED_CHAT_TITLE } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { SessionMessageRelaxedPart } from '@tesselwick/workspace/lib/session-message/relaxed-part.ts'
import type { z } from 'zod'
import type { ReadMessage } from './read.ts'

// Replaces what damaged rows no longer say by what their keys and the rows around them do.

export type MessagePlace = { id: MessageId; sessionId: SessionId }

type DamagedSession<Schema> = {
  id: SessionId
  messages: readonly ReadMessage[]
  schema: Schema
  /** What the row contains, if anything. */
  value: unknown
}

/** Returns a session without those fields that can't be read, and which these are. */
export function mendedSession<Schema extends z.ZodObject>({ id, messages, schema, value }: DamagedSession<Schema>) {
  const createdAt = new Date(idCreatedAt(id))
  const title = firstWords(messages) || UNTITLED_CHAT_TITLE
  const substitute = { createdAt, updatedAt: messages.at(-1)?.message.metadata.createdAt ?? createdAt, title }
  const damaged = new Set(schema.safeParse(value).error?.issues.map((issue) => issue.path[0]))
  if (damaged.has('title')) damaged.add('titleSettledAt')
  const lacks = (field: string) => !isRecord(value) || damaged.has(field)
  const sound = isRecord(value) ? Object.entries(value).filter(([field]) => !damaged.has(field)) : []
  return { lacks, session: schema.parse({ ...substitute, ...Object.fromEntries(sound), id }) }
}

/** Returns a message that has only its parts left. Only the agent thinks and calls tools, so anything else counts as the person's. */
export function rebuiltMessage({ id, sessionId }: MessagePlace, parts: readonly { part: SessionMessagePart }[]): SessionMessageRecord {
  const createdAt = new Date(idCreatedAt(id))
  const isReply = parts.some(({ part }) => isToolPart(part) || part.type === 'reasoning' || part.type === 'step-start')
  const known = { createdAt, sessionId }
  if (!isReply) return { id, role: 'user', metadata: known }
  const reply = { finishedAt: createdAt, finishReason: 'stop', modelId: UNKNOWN_MODEL_ID, providerId: UNKNOWN_MODEL_ID }
  return { id, role: 'assistant', metadata: { ...known, ...reply } }
}

type PartPlace = { id: PartId; messageId: MessageId; sessionId: SessionId }

/** Returns a part that says where it belongs, as its key does. */
export function withOwnPlace(part: SessionMessageRelaxedPart, place: PartPlace): SessionMessageRelaxedPart {
  if (SessionMessagePart.RecordSchema.safeParse(part).success) return part
  return { ...part, metadata: { ...part.metadata, ...place, createdAt: new Date(idCreatedAt(place.id)) } }
}

const TITLE_LENGTH = 60

/** Returns a title made from the first thing that the person wrote, or an empty text. */
export function firstWords(messages: readonly ReadMessage[]): string {
  for (const { message, parts } of messages) {
    const said = message.role === 'user' && parts.map(({ part }) => (part.type === 'text' ? part.text : '')).join(' ')
    const words = said && said.replace(/\s+/g, ' ').trim()
    if (words) return startOfText(words, TITLE_LENGTH)
  }
  return ''
}
