import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { chatModelURI } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { setTimeout as pause } from 'node:timers/promises'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { findModel } from '../step/model-client.ts'

/** Waits between attempts, because providers sometimes drop a model from their list for a moment. */
const WAKE_MODEL_RETRY_DELAYS_MS = [1000, 4000, 15_000]

/** Returns the model as this computer reaches it. Rejects if it isn't found after the last attempt. */
export async function wakeModel(modelURI: string | undefined, delays = WAKE_MODEL_RETRY_DELAYS_MS): Promise<AIGatewayModel> {
  if (!modelURI) throw new Error('The chat has no model chosen')
  const uri = AIGatewayModelURI.Schema.parse(modelURI)
  let found = await findModel(uri)
  for (const delay of delays) {
    if (found.ok || found.error instanceof TypedError.MayNotContinue) break
    await pause(delay, undefined, { ref: false })
    found = await findModel(uri)
  }
  return unwrap(found)
}

/** Returns the address of the model with which a chat continues by itself: the one chosen in the chat, or else the last that answered. */
export async function modelURIFor({ chatId, sessionId }: OfSession): Promise<string | undefined> {
  const chosen = await chatModelURI(chatId)
  if (chosen) return chosen
  const history = await ChatReads.history({ chatId, sessionId })
  return history.ok ? history.value.findLast(({ metadata }) => metadata.aiGatewayModel)?.metadata.aiGatewayModel?.uri : undefined
}
