import { GenerateImageOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/generate-image.ts'
import { NO_IMAGE_MODEL } from '@tesselwick/workspace/lib/agent-tools/tools/no-image-model.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart, isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { OfSession, TurnHook } from '../../base/turns/turn-hook.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { enqueueWake } from './enqueue-wake.ts'

/**
 * Sessions whose last image request found no connection to make the image with, and sessions in a turn, because the person may sign in
 * right after the request fails.
 */
const waiters = new Map<SessionId, OfSession>()
const capture = captureFor('wakes')

/** Keeps track of sessions with an image that no connection could make. */
export const signInWaiters: TurnHook = {
  begins({ chatId, sessionId }) {
    waiters.set(sessionId, { chatId, sessionId })
  },
  ends({ chatId, messages, sessionId }) {
    if (isWaitingOnSignIn(messages)) waiters.set(sessionId, { chatId, sessionId })
    else waiters.delete(sessionId)
  },
}

/** Whether the session's last image failed because nobody was signed in, and the person hasn't written since. */
function isWaitingOnSignIn(messages: readonly SessionMessage[]): boolean {
  for (const message of messages.toReversed()) {
    if (message.role === 'user' && isTypedByUser(message)) return false
    const call = message.parts.findLast(
      (part) => isToolPart(part) && part.type === `tool-${TOOL_NAMES.generateImage}` && part.state === 'output-available',
    )
    if (!call || !isToolPart(call)) continue
    const output = GenerateImageOutputSchema.safeParse(call.output).data
    return output?.state === 'failure' && output.errorType === NO_IMAGE_MODEL
  }
  return false
}

/** Lets those sessions continue once the person has signed in. */
export function startSignInWake(workspaceRef: WorkspaceActorRef): () => void {
  return publisher.subscribe('account.signedIn', () => {
    const waited = Array.from(waiters.values())
    waiters.clear()
    for (const of of waited) wakeWaiting(of, workspaceRef).catch((error: unknown) => capture(error, of))
  })
}

async function wakeWaiting(of: OfSession, workspaceRef: WorkspaceActorRef) {
  // A task must not also make the image that its chat is waiting for.
  const own = await ChatReads.transcript({ ...of, inherited: false })
  if (!own.ok || !isWaitingOnSignIn(own.value)) return
  await enqueueWake({ ...of, part: { type: 'data-signedIn', data: { waitedFor: 'image' } }, workspaceRef })
}
