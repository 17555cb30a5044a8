import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { chatModelURI } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { findModel } from '../step/model-client.ts'

/**
 * Returns the model that is chosen in the chat. Tasks don't store their model, so they continue with the one that the person switched to.
 * `command` starts the error message.
 */
export async function chatModel(command: string, chatId: ChatId): Promise<AIGatewayModel> {
  const uri = await chatModelURI(chatId)
  if (!uri) throw new Error(`${command}: this conversation has not chosen a model yet, so there is none to run a task on.`)
  const parsed = AIGatewayModelURI.Schema.safeParse(uri)
  const found = parsed.success ? await findModel(parsed.data) : undefined
  if (found?.ok) return found.value
  throw new Error(`${command}: model ${uri}: ${found ? found.error.message : 'its address cannot be read'}`)
}
