/*
 * Runs fetchModelsForProvider against a local provider server to check that one malformed entry
 * doesn't cost the rest of a list. Each case serves a good and an odd entry in the provider's own
 * format, then the odd one alone. The first read must keep the good model, and the second must
 * fail, because readableEntries rejects a list in which nothing is readable.
 */
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { expect, onTestFinished, test } from 'vitest'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { fetchModelsForProvider } from './fetch-models.ts'

const talker = { architecture: { input_modalities: ['text'], output_modalities: ['text'] }, supported_parameters: ['tools'] }
test.each<[AIProviderType, string, object, object]>([
  ['openai-compatible', 'data', { id: 'm' }, { id: null }],
  ['x-ai', 'models', { id: 'm' }, { id: 7 }],
  ['openai', 'data', { id: 'm' }, { name: 'n' }],
  ['anthropic', 'data', { id: 'm' }, { id: 'n', display_name: {} }],
  ['google', 'models', { name: 'models/m' }, { name: 'models/n', inputTokenLimit: '8k' }],
  ['openrouter', 'data', { ...talker, id: 'a/m' }, { ...talker, id: 'a/n', architecture: null }],
])('an entry that can’t be read costs no other model of %s', async (type, field, good, odd) => {
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  const id = AIProviderConfigIdSchema.parse(type)
  // Both reads go to the same address, where a recent answer may be reused, so each passes a
  // different key to get its own answer.
  const read = (apiKey: string, entries: object[]) => {
    provider.forget()
    provider.answerWhen(() => true, { status: 200, body: { [field]: entries } })
    const config = { id, type, apiKey, baseURL: `${provider.address}/v1`, cacheIdentifier: type }
    return fetchModelsForProvider(config, { captureException() {}, modelCache: { read: () => undefined, write() {} } })
  }
  expect(await read('some', [odd, good])).toMatchObject({ ok: true, value: [{ canonicalId: 'm' }] })
  expect(await read('none', [odd])).toMatchObject({ ok: false, error: { message: `Failed to validate models from ${type}` } })
})
