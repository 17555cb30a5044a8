/*
 * Checks where the knowledge that a model accepts images comes from, for each kind of server. Each
 * row starts an HTTP server that serves the row's models at `/v1/models` and passes other paths to
 * the row's function, whose undefined becomes a 404. The list is then read through the same
 * function that the app uses for such servers.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test } from 'vitest'
import { fetchAndParseOpenAICompatibleModels } from '../adapters/openai-compatible.ts'

const capabilitiesOf: Record<string, string[]> = { 'qwen3:8b': ['completion', 'vision'], 'gemma3:4b': ['completion'] }
const list = (models: object[]) => ({ data: models })

// In each row the first model can see and the second can't. By name alone, as in the last row,
// Gemma sees and Qwen doesn't. The other rows say the opposite, so they pass only if the server's
// word beats the name.
test.each<[AIProviderType, string, object[], (path: string, body: string) => object | undefined]>([
  [
    'ollama',
    'each model',
    [{ id: 'qwen3:8b' }, { id: 'gemma3:4b' }],
    (path, body) => (path === '/api/show' ? { capabilities: capabilitiesOf[(JSON.parse(body) as { model: string }).model] } : undefined),
  ],
  [
    'lmstudio',
    'a list of its own',
    [{ id: 'qwen3-8b' }, { id: 'gemma-3-4b' }],
    (path) =>
      path === '/api/v0/models'
        ? list([
            { id: 'qwen3-8b', type: 'vlm' },
            { id: 'gemma-3-4b', type: 'llm' },
          ])
        : undefined,
  ],
  [
    'openai-compatible',
    'the list',
    [
      { id: 'qwen3-8b', capabilities: { vision: true } },
      { id: 'gemma-3-4b', architecture: { input_modalities: ['text'] } },
    ],
    () => undefined,
  ],
  ['ollama', 'nothing, so that the names decide', [{ id: 'gemma3:12b' }, { id: 'qwen3:4b' }], () => undefined],
])('%s tells by %s which models can see', async (type, _, models, answer) => {
  const server = createServer((request, response) => {
    void text(request).then((body) => {
      const told = request.url === '/v1/models' ? list(models) : answer(request.url ?? '', body)
      response.writeHead(told ? 200 : 404).end(JSON.stringify(told ?? {}))
    })
  })
  // Port 0 lets the system pick a free port, which `address()` knows only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const config = { id: type, type, baseURL, apiKey: 'k', cacheIdentifier: type } as unknown as AIProviderConfig
  const read = unwrap(await fetchAndParseOpenAICompatibleModels(config))
  expect(read.map(({ features }) => features.includes('inputImage'))).toEqual([true, false])
})
