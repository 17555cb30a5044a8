import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { LoadBlob } from '../parts/part-blobs.ts'
import type { ChatRead } from '../write/chat-records.ts'
import { carriedStepOf, indexOfBoundary, rolledOverAfter } from './context-rollover.ts'
import { inflated } from './inflated-blobs.ts'
import { storedMessages } from './session-views.ts'

/** Messages that were found to name no bytes. The same object stands for a message until a record of it comes. */
const plain = new WeakSet<SessionMessage>()

/**
 * A session's whole history for a request to a model. Whatever is sent in full has its bytes; messages up
 * to the last reset of the context window that holds for the model keep references.
 */
export async function modelHistoryView(
  read: ChatRead,
  sessionId: SessionId,
  { inherited = true, model }: { inherited?: boolean; model?: string } = {},
): Promise<SessionMessage[]> {
  const history = storedMessages(read, sessionId, { inherited }).slice()
  const rollover = read.chat.sessions.find(({ id }) => id === sessionId)?.rollover
  const boundary = rollover ? indexOfBoundary(history, rolledOverAfter(rollover, model)) : -1
  // The step at the boundary is sent again, with what its calls returned.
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
