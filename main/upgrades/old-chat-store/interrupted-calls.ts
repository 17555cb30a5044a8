/*
 * Marks tool calls that never got a result as failed, in an old chat store. It groups the message
 * keys by session, finds the latest assistant message of each, and rewrites that message's open
 * parts. Store failures are thrown inside and turned into a failed result at the exported
 * function.
 */
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { INTERRUPTED_TOOL_CALL_ERROR_TEXT } from '@tesselwick/workspace/lib/records/write/current-part.ts'
import { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { SessionMessageRelaxedPart } from '@tesselwick/workspace/lib/session-message/relaxed-part.ts'
import { MESSAGES_KEY, StorageKey } from './keys.ts'
import { getParsedStorageItem, setParsedStorageItem, type ChatStore } from './store.ts'

const MessageRoleSchema = SessionMessage.Schema.pick({ role: true })

/** Ends the calls that a process left unfinished in each session's latest reply. Returns how many there were. */
export function sweepInterruptedToolCalls(store: ChatStore, signal?: AbortSignal): Result<{ swept: number }> {
  try {
    return ok({ swept: sweep(store, signal) })
  } catch (error) {
    return fail(error instanceof Error ? error : new Error(String(error)))
  }
}

function sweep(store: ChatStore, signal?: AbortSignal): number {
  const messages = new Map<SessionId, MessageId[]>()
  // Reads all keys before changing anything, so that an unknown key fails the whole operation.
  for (const key of unwrap(store.getKeys(MESSAGES_KEY, signal))) {
    const session = StorageKey.extractMessageSessionId(key)
    const ids = messages.get(session) ?? []
    ids.push(StorageKey.extractMessageId(key))
    messages.set(session, ids)
  }
  let swept = 0
  for (const [session, ids] of messages) {
    // Ids are taken in string order, and the last readable assistant message wins. With a reply, a
    // newer reply and then a question, it is the second. Messages that can't be read are passed
    // over, and a session without a reply is left alone.
    const reply = ids.toSorted().findLast((id) => {
      const message = getParsedStorageItem(StorageKey.message(session, id), MessageRoleSchema, store, signal)
      return message.ok && message.value.role === 'assistant'
    })
    if (reply) swept += finalizeInterruptedParts(session, reply, store, signal)
  }
  return swept
}

/** Ends the unfinished calls of one message, and returns how many there were. Throws if reading or writing fails. */
function finalizeInterruptedParts(session: SessionId, message: MessageId, store: ChatStore, signal?: AbortSignal): number {
  let settled = 0
  for (const key of unwrap(store.getKeys(StorageKey.parts(session, message), signal))) {
    const read = getParsedStorageItem(key, SessionMessageRelaxedPart.Schema, store, signal)
    // An unreadable part is skipped, whereas a failed write ends the whole sweep. A part ended
    // earlier is no longer open, so a repeated sweep doesn't count it again.
    if (!read.ok || !isOpenCall(read.value)) continue
    const metadata = { ...read.value.metadata, endedAt: new Date() }
    const part = { ...read.value, errorText: INTERRUPTED_TOOL_CALL_ERROR_TEXT, metadata, state: 'output-error' }
    unwrap(setParsedStorageItem(key, part, SessionMessageRelaxedPart.Schema, store, signal))
    settled++
  }
  return settled
}

/**
 * In both states the call has no output yet: its input is still arriving, or is complete.
 */
const isOpenCall = (part: SessionMessageRelaxedPart) =>
  isToolPart(part) && (part.state === 'input-streaming' || part.state === 'input-available')
