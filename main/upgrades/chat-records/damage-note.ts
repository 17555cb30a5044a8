/*
 * Appends one synthetic assistant message to the first session without a parent, listing what
 * could not be read of the chat. The note's text comes from the counts and flags of the read, and
 * its ids and times come from that text and the session, with no clock or random value involved. A
 * flag in its metadata lets a later comparison with the store find a note that has gone out of
 * date and retract it.
 */
import { createHash } from 'node:crypto'
import { idCreatedAt } from '@tesselwick/workspace/lib/ids/mint.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SYNTHETIC_MODEL_ID, type SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { encodeTime } from 'ulid'
import type { ChatDbRead, Missing, ReadMessage, ReadSession } from '../old-chat-store/read.ts'

/** Adds a last message to a chat that says what of it couldn't be read. */
export function withDamageNote({ missing, sessions }: Pick<ChatDbRead, 'missing' | 'sessions'>): ReadSession[] {
  const own = sessions.find(({ session }) => !session.parentId)
  const text = own && damageIn(missing, own)
  if (!text) return sessions
  // Matches by identity and copies, so the sessions passed in keep their own message lists.
  return sessions.map((read) => (read === own ? { ...read, messages: [...read.messages, noteAfter(own, text)] } : read))
}

/** Whether a message is such a note. It no longer applies once the chat's store has been repaired. */
export const isDamageNote = ({ metadata }: SessionMessageRecord): boolean => metadata.isDamageNote === true

const LIST = new Intl.ListFormat('en', { type: 'conjunction' })

function damageIn({ messages, parts }: Missing, { hasLostMarks, isTitleGuessed }: ReadSession): string | undefined {
  // Zero counts and unset flags add nothing. One message and three parts give “a message and 3
  // pieces of messages”.
  const missing = [
    ...(messages ? [messages === 1 ? 'a message' : `${messages} messages`] : []),
    ...(parts ? [parts === 1 ? 'a piece of a message' : `${parts} pieces of messages`] : []),
    ...(isTitleGuessed ? ['its title'] : []),
    ...(hasLostMarks ? ['whether it was starred, archived or in a project'] : []),
  ]
  return missing.length
    ? `Some of this chat couldn’t be read, because its file from an earlier version of Tesselwick is damaged. What’s missing: ${LIST.format(missing)}.`
    : undefined
}

/** Its ids follow from its text, so that several computers that read the same store write the same note. */
function noteAfter({ messages, session }: ReadSession, text: string): ReadMessage {
  // A session of which no message was readable still gets a note, timed after the session's own
  // id.
  const last = messages.at(-1)?.message.id ?? session.id
  // One millisecond later than the last message's id, so that the note sorts after it. Ten
  // characters of time and sixteen of hash make up the 26 of a ULID.
  const ulid = encodeTime(idCreatedAt(last) + 1) + lettersFor(text)
  const id = StoreId.MessageSchema.parse(`msg_${ulid}`)
  const [createdAt, sessionId] = [session.updatedAt, session.id]
  const written = { finishedAt: createdAt, finishReason: 'stop', modelId: SYNTHETIC_MODEL_ID, providerId: 'system', synthetic: true }
  const metadata = { createdAt, endedAt: createdAt, id: StoreId.PartSchema.parse(`prt_${ulid}`), messageId: id, sessionId }
  const part = { type: 'text' as const, text, state: 'done' as const, metadata }
  // The writer takes `stored` and the comparison with existing records takes `part`, so both must
  // carry the same ids.
  return {
    message: { id, role: 'assistant', metadata: { createdAt, sessionId, ...written, isDamageNote: true } },
    parts: [{ part, stored: part }],
  }
}

const ID_LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
/**
 * 256 is a multiple of the 32 letters, so the remainder favours none of them. A byte of 43 leaves
 * 11, which is “B”.
 */
const lettersFor = (text: string) =>
  Array.from(createHash('sha256').update(text).digest().subarray(0, 16), (byte) => ID_LETTERS[byte % ID_LETTERS.length]).join('')
