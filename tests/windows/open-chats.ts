// The whole app with a connection to the test's provider, and with chats that are used like in a window.
import { setTimeout as wait } from 'node:timers/promises'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { vi } from 'vitest'
import type { Provider } from '../provider/start-provider.ts'
import { openTestApp } from './open-app.ts'

/** Pass the `home` of an earlier run to start the app again. `summary` is the summary for each finished turn's work. */
export async function openChats(provider: Provider, { home, summary = '' }: { home?: string; summary?: string } = {}) {
  // The app's own requests, in addition to the chats' turns.
  provider.answerWhen(({ text }) => text.includes('You name a chat in a person'), 'A name')
  provider.answerWhen(({ text }) => text.includes('the one line that stands for'), summary)
  const app = await openTestApp(home === undefined ? {} : { home })
  await app.opened
  const { client } = await app.load()
  await client.preferences.setSuggestNextMessage({ enabled: false })
  if (home === undefined) {
    const config = { type: 'openai-compatible' as const, apiKey: 'key', baseURL: `${provider.address}/v1` }
    await vi.waitFor(() => client.providerConfig.add({ config, skipValidation: true }), { timeout: 5000 })
  }
  const modelURI = await firstModel()

  async function firstModel(): Promise<AIGatewayModelURI> {
    for await (const { models } of await client.gateway.models.live.list()) if (models[0]) return models[0].uri
    throw new Error('The app lists no model')
  }

  function chatOf(id: Awaited<ReturnType<typeof client.workspace.chats.ensure>>['id'], sessionId: ReturnType<typeof StoreId.newSessionId>) {
    return {
      id,
      sessionId,
      say: (prompt: string) => client.workspace.message.create({ id, modelURI, prompt }),
      stop: () => client.workspace.agent.stop({ id }),
      messages: () => client.workspace.message.list({ id, sessionId }),
      /** Settles once no agent of the chat is working. */
      async rest() {
        while ((await client.workspace.chats.agentStatus.ofChat({ id })).sessionActors.length) await wait(10)
      },
    }
  }
  return {
    ...app,
    client,
    modelURI,
    chatOf,
    async newChat(firstWords = 'Hello') {
      const sessionId = StoreId.newSessionId()
      const { id } = await client.workspace.chats.ensure({ firstWords, sessionId })
      return chatOf(id, sessionId)
    },
    async quit() {
      await app.quitting.leave(0)
      await app.exited
    },
  }
}
