/*
 * Checks how models become the lists that a person sees: the rows of one connection, the results
 * of a search, the suggestions for a main model and the choice of chat models. Most tests share
 * `big`, a connection called `work`, and add `auto` from a second one called `ours`. `words` turns
 * rows into short strings, so that expected lists read like the screen.
 */
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { expect, test } from 'vitest'
import { connectionsOf, rowsForConnection, searchConnections, type ModelListRow } from './connections.ts'
import { longListGroups, recommendedModel } from './main-model.ts'
import { chatModels } from './places.ts'

const model = (id: string, more: Partial<AIGatewayModel> = {}, config = 'work') => ({ ...listedModel(id, { config }), ...more })
/**
 * The blanks around the name are there to show that it is trimmed wherever it becomes a label.
 */
const ours = (id: string, more: Partial<AIGatewayModel> = {}) => ({
  ...listedModel(id, { author: OUR_MODELS.author, config: 'ours', provider: 'tesselwick' }),
  providerName: ' Tesselwick ',
  ...more,
})
const auto = {
  ...ours('auto'),
  providerId: OUR_MODELS.text.id as AIGatewayModel['providerId'],
  name: 'Auto',
  tags: ['default' as const, 'recommended' as const],
}
const words = (row: ModelListRow) =>
  row.type === 'header'
    ? `# ${row.label}`
    : row.type === 'auto'
      ? 'Auto'
      : row.type === 'model'
        ? row.model.name + (row.sub ? ` (${row.sub})` : '')
        : row.type

/**
 * Two of the five models are recommended, which is enough to fold the list. 'alpha 9' counts as
 * older because it has a successor, 'old' because of its tag.
 */
const big = [
  model('zeta 2', { tags: ['recommended'] }),
  model('beta', { tags: ['recommended', 'default'] }),
  model('alpha 10', { family: 'Alphas' }),
  model('alpha 9', { replacedBy: listedModel('alpha 10').canonicalId }),
  model('old', { tags: ['legacy'] }),
]
const list = (models: AIGatewayModel[], showAll = false, connectionId = 'work') =>
  rowsForConnection({ connectionId, models, showAll }).map(words)

test('a long list is folded to the recommended models, and unfolds below them without moving them', () => {
  const folded = list(big)
  expect(folded).toEqual(['# Recommended', 'beta', 'zeta 2', 'show-all'])
  // Only 'show-all' is dropped from the folded rows. The others must come back at the same places,
  // with everything new below them.
  expect(list(big, true)).toEqual([
    ...folded.slice(0, -1),
    '# Other models',
    'alpha 10 (Alphas)',
    '# Older versions',
    'alpha 9 (Replaced by alpha 10)',
    'old',
    'show-fewer',
  ])
})

// Folding needs some recommended models, but not all. Without folding, the default leads, so 'b'
// comes before 'a' in the second case. The heading 'Latest' only appears if there are both newer
// and older models.
test.each([
  ['all are recommended', [model('b', { tags: ['recommended'] }), model('a', { tags: ['recommended'] })], ['a', 'b']],
  ['none is', [model('b', { tags: ['default'] }), model('a')], ['b', 'a']],
  ['only older ones are left', [model('old', { tags: ['legacy'] })], ['# Older versions', 'old']],
  ['there are newer and older ones', [model('old', { tags: ['legacy'] }), model('new')], ['# Latest', 'new', '# Older versions', 'old']],
])('a list is shown completely if %s', (_, models, rows) => expect(list(models)).toEqual(rows))

test('the app’s own connection comes first and starts with its automatic model', () => {
  // The app's models come last here, so their connection can only be first because it is moved
  // there.
  const models = [...big, auto, ours('image')]
  expect(connectionsOf(models).map(({ id, name }) => [id, name])).toEqual([
    ['ours', 'Tesselwick'],
    ['work', 'openai'],
  ])
  expect(list(models, false, 'ours')).toEqual(['Auto', 'image'])
})

test('a search covers all connections, and their names if there are several', () => {
  const models = [...big, auto]
  // The connection's name is searched along with the model's, but the ranges count from the start
  // of the model's name: 0 to 4 is 'alph' and 6 to 8 is '10'.
  expect(searchConnections({ models, query: 'alph 10', withConnection: true })).toMatchObject([
    { type: 'header', label: 'openai', provider: 'openai' },
    { type: 'model', nameRanges: [0, 4, 6, 8] },
  ])
  // 'Auto' doesn't contain the query and is only found through its connection's name.
  expect(searchConnections({ models, query: 'tesselwick', withConnection: true }).map(words)).toEqual(['# Tesselwick', 'Auto'])
  expect(searchConnections({ models, query: 'tesselwick', withConnection: false })).toEqual([])
})

test('the main model is suggested first: the current one, or else the one that suits most people', () => {
  // A model that is already set wins, even without any tag. Otherwise 'Auto' goes before 'beta',
  // although 'beta' is a default too and comes earlier.
  expect(recommendedModel(big, big[2].uri)?.name).toBe('alpha 10')
  expect(recommendedModel([...big, auto], undefined)?.name).toBe('Auto')
  expect(recommendedModel([], undefined)).toBeUndefined()
  const groups = (query: string) =>
    longListGroups({ models: [...big, auto], query, recommended: big[2] }).map(({ label, models }) => [
      label,
      ...models.map(({ name }) => name),
    ])
  // A blank query counts as no search. The given model leads, then come the defaults and then the
  // recommended ones, without repeating any. 'Auto' was the only model of its connection, so that
  // connection gets no group.
  expect(groups(' ')).toEqual([
    ['Suggested', 'alpha 10', 'beta', 'Auto', 'zeta 2'],
    ['openai', 'alpha 9', 'old'],
  ])
  // Results keep the order of the search. Sorted by name, 'alpha 9' would come first.
  expect(groups('alpha')).toEqual([['openai', 'alpha 10', 'alpha 9']])
})

test('of everything that OpenAI offers, only chat models are listed', () => {
  const ids = [
    'gpt-5',
    'gpt-image-2',
    'gpt-realtime',
    'gpt-realtime-mini',
    'text-embedding-3-small',
    'whisper-1',
    'gpt-4o-mini-tts',
    'gpt-5-codex',
    'gpt-live-1',
    'gpt-6-luna-decisions',
  ]
  // All of them claim to put out text, so the feature alone can't tell them apart.
  const listed = ids.map((id) => model(id, { author: 'openai', features: ['outputText'] }))
  expect(chatModels(listed).map(({ canonicalId }) => canonicalId)).toEqual(['gpt-5', 'gpt-5-codex'])
})

test('of everything that other servers have, only chat models are listed', () => {
  const silent = ['nomic-embed-text:latest', 'BAAI/bge-m3', 'all-minilm:22m', 'black-forest-labs/FLUX.1-schnell', 'distil-whisper', 'veo-3']
  const silentOfGoogle = [
    'gemini-3-pro-image-preview',
    'gemini-2.5-flash-native-audio-latest',
    'gemini-decision-1',
    'lyria-3-pro-preview',
    'aqa',
  ]
  // 'influx' contains 'flux' but has to stay, so finding a known word anywhere in an id isn't
  // enough to leave a model out.
  const talking = ['llama3.2:latest', 'qwen3-coder:30b', 'meta-llama/Llama-5-70B', 'influx', 'gpt-oss:20b', 'gemini-flash-latest']
  const listed = [...silent, ...silentOfGoogle, ...talking].map((id) => model(id, { author: 'ollama', features: ['outputText'] }))
  expect(chatModels(listed).map(({ canonicalId }) => canonicalId)).toEqual(talking)
})
