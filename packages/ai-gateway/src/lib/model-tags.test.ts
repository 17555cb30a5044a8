/*
 * Checks what is concluded about a model from its id and its connection: version floors, legacy
 * status, tags and features. Most cases pass a bare id or a fixture entry through one function and
 * compare the whole result, including the order of tags. The last two tests cover context sizes
 * noted per connection and the recognition of Workers AI addresses. Noted sizes outlive the call
 * that stores them, so a test that adds some should use a model or connection of its own.
 */
import { expect, test } from 'vitest'
import { getModelFeatures } from './model-features.ts'
import { addHeuristicTags, isLegacy, matchesVersionFloor } from './model-tags.ts'
import { listedModel } from './model.fixture.ts'
import { OUR_MODELS } from './our-models.ts'
import type { AIProviderType } from './provider-type.ts'
import { noteReportedContextLength, reportedContextLength } from './reported-context.ts'
import { isWorkersAiProviderConfig, workersAiModelsSearchUrl } from './workers-ai.ts'

// Versions are compared as decimal numbers, so 4.20 is 4.2 and falls below 4.3. A letter right
// after the version means another line, which is why `gpt-4o` fails even a floor of 3 and
// `glm-5.1v` a floor of 5. `gpt-oss-120b` has no number after the prefix at all.
test.each([
  ['gpt-5.4-mini', 'gpt-', 5.4, true],
  ['grok-4.20', 'grok-', 4.3, false],
  ['gemini-2.5-flash', 'gemini-', 3, false],
  ['claude-haiku-4.5', 'claude-haiku-', 4.5, true],
  ['gpt-4o', 'gpt-', 3, false],
  ['glm-5.1v', 'glm-', 5, false],
  ['gpt-oss-120b', 'gpt-', 1, false],
])('%s is %s%s or later: %s', (id, prefix, floor, fits) => expect(matchesVersionFloor(id, prefix, floor)).toBe(fits))

test('legacy models are distinguished from current ones', () => {
  const legacy = ['o3', 'gpt-4o', 'gpt-5', 'gpt-5.3-codex', 'gemini-2.5-pro', 'claude-3.5-sonnet', 'claude-opus-4.6', 'claude-haiku-4']
  const current = ['gpt-5.4', 'gpt-5.6', 'gpt-6', 'gemini-3-pro', 'claude-haiku-4.5', 'claude-sonnet-5', 'deepseek-v4', 'gpt-oss-120b']
  // Filtering keeps the order of the input, so one comparison proves both that each legacy id is
  // caught and that no current one is.
  expect([...legacy, ...current].filter(isLegacy)).toEqual(legacy)
})

// Tags come out in the order in which they were first added. `gpt-5.4-codex` reaches the
// recommended floor but loses the tag again, and the nano model stops at coding before floors are
// looked at. `constructor` would break the lookup of single models if inherited properties
// counted, because a function can't be spread into a list.
test.each<[AIProviderType, string, string[]]>([
  ['openai', 'gpt-5.4', ['coding', 'recommended', 'default']],
  ['openai', 'gpt-5.4-codex', ['coding']],
  ['openai', 'gpt-5.4-nano', ['coding']],
  ['anthropic', 'claude-opus-4.1', ['coding', 'legacy']],
  ['google', 'gemini-3-flash-preview', ['coding', 'recommended', 'default']],
  ['google', 'gemini-3-pro-preview', ['coding', 'recommended']],
  ['groq', 'gpt-oss-120b', ['coding', 'default']],
  ['ollama', 'constructor', []],
])('%s tags %s %j', (type, id, tags) => expect(addHeuristicTags(listedModel(id), { type }).tags).toEqual(tags))

// The id `auto` matches no model line, so recommended and coding come from the author, and default
// from the provider id.
test('the platform’s automatic model is its default', () => {
  const auto = listedModel('auto', { author: OUR_MODELS.author, provider: 'tesselwick', providerId: OUR_MODELS.text.id })
  expect(addHeuristicTags(auto, { type: 'tesselwick' }).tags).toEqual(['recommended', 'coding', 'default'])
})

test('features follow from the id, unless the server knows better', () => {
  expect(getModelFeatures('gemini-3-pro')).toContain('inputVideo')
  // Seen by different routes: `glm-4.6v-flash` and `llama3.2-vision` match the vision pattern
  // before the text-only patterns for their families, while `gemma3:12b`, `claude-opus-5` and
  // `new-model` match no pattern and get the default, which includes images.
  const seeing = [
    'glm-4.6v-flash',
    'gemma3:12b',
    'google/gemma-3-27b-it',
    'qwen2.5vl:7b',
    'llama3.2-vision',
    'o3',
    'claude-opus-5',
    'new-model',
  ]
  const blind = ['glm-5', 'gemma2:9b', 'Qwen/Qwen3-8B', 'meta-llama/Llama-3.3-70B-Instruct', 'gpt-oss:20b', 'deepseek-r1:8b', 'mistral:7b']
  expect([...seeing, ...blind].filter((id) => getModelFeatures(id).includes('inputImage'))).toEqual(seeing)
  expect(getModelFeatures('glm-5')).toEqual(['inputText', 'outputText', 'tools'])
  // The server's word overrides the id in both directions: it adds images to a text-only model and
  // removes them from one that would have them.
  expect(getModelFeatures('glm-5', true)).toContain('inputImage')
  expect(getModelFeatures('gemma3:12b', false)).not.toContain('inputImage')
})

test('a reported context size is stored for each connection, and nonsense is not', () => {
  // Same model id, different connections: the size noted for one must not show up for the other.
  const [here, there] = [listedModel('m', { config: 'a' }), listedModel('m', { config: 'b' })]
  noteReportedContextLength(here, 200_000)
  // These come after a valid size, so the test also shows that a bad value doesn't replace or
  // clear it.
  for (const nonsense of [0, -1, 1.5, Number.NaN]) noteReportedContextLength(here, nonsense)
  expect([reportedContextLength(here), reportedContextLength(there)]).toEqual([200_000, undefined])
})

test('a Workers AI connection is recognised by its address', () => {
  const type = 'openai-compatible'
  expect(isWorkersAiProviderConfig({ type, baseURL: 'https://api.cloudflare.com/client/v4/accounts/abc/ai/v1' })).toBe(true)
  // The host has to match in full; one that merely begins with the same text doesn't count.
  expect(isWorkersAiProviderConfig({ type, baseURL: 'https://api.cloudflare.com.evil.test/client/v4/accounts/abc/ai/v1' })).toBe(false)
  // Page 1 is left out of the address, while the other options are kept.
  expect(workersAiModelsSearchUrl('abc', { hide_experimental: true, page: 1, per_page: 50 })).toBe(
    'https://api.cloudflare.com/client/v4/accounts/abc/ai/models/search?format=openrouter&hide_experimental=true&per_page=50',
  )
})
