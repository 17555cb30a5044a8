import { createServer } from 'node:http'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { createActor } from 'xstate'
import type { WorkspaceConfig } from '../../main/base/workspace-config.ts'
import { internalURL } from '../../main/providers/proxy/addresses.ts'
import { createAIGatewayApp } from '../../main/providers/proxy/gateway-app.ts'
import { getInternalKey } from '../../main/providers/server/internal-key.ts'
import { getWorkspaceServerURL } from '../../main/providers/server/server-url.ts'
import { workspaceServerLogic } from '../../main/providers/server/workspace-server.ts'
import { measure } from './measure.ts'

// A reply streamed through the provider proxy, compared with the same reply without it.

const EVENT = `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content: 'some words of a reply ' } }] })}\n\n`
let thinkingMs = 200
const provider = createServer((incoming, outgoing) => {
  // Nothing reads the request's body, so it is discarded to let the request finish.
  incoming.resume()
  void (async () => {
    await wait(thinkingMs)
    outgoing.writeHead(200, { 'content-type': 'text/event-stream' })
    // When write returns false, the buffer is full, and the loop waits until it drains. The reader
    // therefore sets the pace, and the 2,000 events don't pile up in memory.
    for (let event = 0; event < 2_000; event++) if (!outgoing.write(EVENT)) await once(outgoing, 'drain')
    outgoing.end('data: [DONE]\n\n')
  })()
})
await once(provider.listen(0, '127.0.0.1'), 'listening')
const baseURL = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`

const config = { id: 'bench', type: 'groq', apiKey: 'key', baseURL, cacheIdentifier: 'bench' } as AIProviderConfig
const workspaceConfig = {
  appVersion: '0',
  captureException: console.error,
  getAIProviderConfigs: () => [config],
} as unknown as WorkspaceConfig
const started = Promise.withResolvers<void>()
/**
 * The first message from the actor counts as the sign that it has started, whatever it says. Later
 * ones change nothing, because a promise resolves only once.
 */
const parentRef = { send: () => started.resolve() }
const server = createActor(workspaceServerLogic, { input: { aiGatewayApp: createAIGatewayApp(), parentRef, workspaceConfig } }).start()
await started.promise
const proxied = internalURL({ config, workspaceServerURL: getWorkspaceServerURL() })

/** Milliseconds to the first byte, or to the last. */
async function ask(base: string, until: 'begun' | 'ended'): Promise<number> {
  const began = performance.now()
  const headers = { authorization: `Bearer ${getInternalKey()}` }
  const response = await fetch(`${base}/chat/completions`, { method: 'POST', body: '{"stream":true}', headers })
  let first = 0
  // Only the first chunk sets the time, as any later one finds it already set. The loop reads to
  // the end even for 'begun', so no rest of a reply overlaps the next request. With a start at
  // 1,000, a first chunk at 1,210 and the end at 1,260, the results are 210 and 260.
  for await (const _ of response.body ?? []) first ||= performance.now()
  return (until === 'begun' ? first : performance.now()) - began
}
const sides = (until: 'begun' | 'ended') => ({ ours: () => ask(proxied, until), floor: () => ask(baseURL, until) })

await measure({ name: 'first byte of a reply through the provider proxy', ...sides('begun'), atMost: 1.2 })
await measure({ name: 'whole reply through the provider proxy', ...sides('ended'), atMost: 1.2 })
// Without the pause, the same extra milliseconds are a larger share of the whole: 10 ms on top of
// 210 is about 5%, but on top of 10 it doubles the time.
thinkingMs = 0
await measure({ name: 'the same from a provider that answers at once', ...sides('ended') })

server.stop()
provider.close()
// close() only stops new connections and lets open ones go on, so any that remain are cut here and
// can't keep the process running.
provider.closeAllConnections()
