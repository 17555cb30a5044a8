import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { LoadBlob } from '../parts/part-blobs.ts'
import type { ChatRead } from '../write/chat-records.ts'
import { carriedStepOf, indexOfBoundary, rolledOverAfter } from './context-rollover.ts'
import { inflated } from './inflated-blobs.ts'
import { storedMessages } from './session-views.ts'

/** Messages without blobs. An unchanged message stays the same object, so each is only checked once. */
const plain = new WeakSet<SessionMessage>()

/**
 * A session's full history for a request to a model. Messages after the last reset that applies to the model include the bytes of files.
 * Earlier ones only have references.
 */
export async function modelHistoryView(
  read: ChatRead,
  sessionId: SessionId,
  { inherited = true, model }: { inherited?: boolean; model?: string } = {},
): Promise<SessionMessage[]> {
  const history = storedMessages(read, sessionId, { inherited }).slice()
  const rollover = read.chat.sessions.find(({ id }) => id === sessionId)?.rollover
  const boundary = rollover ? indexOfBoundary(history, rolledOverAfter(rollover, model)) : -1
  // If the message at the boundary ends with calls, they are sent again with their results.
  const first = boundary >= 0 && carriedStepOf(history[boundary]) ? boundary : boundary + 1
  const inflating: Promise<void>[] = []
  for (let index = first; index < history.length; index++) {
    const message = history[index]
    if (plain.has(message) || !message.parts.some(returnedSomething)) continue
    inflating.push(
      withBytes(message, read.load).then((found) => {
        history[index] = found
      }),
    )
  }
  await Promise.all(inflating)
  return history
}

const returnedSomething = (part: SessionMessagePart) => isToolPart(part) && part.output !== undefined

async function withBytes(message: SessionMessage, load: LoadBlob): Promise<SessionMessage> {
  const parts = await Promise.all(message.parts.map((part) => inflated(part, load)))
  if (parts.some((part, index) => part !== message.parts[index])) return { ...message, parts }
  plain.add(message)
  return message
}
