/*
 * Checks how a chat's model is routed to a connection, how several model lists are read together,
 * and how a default model is picked, set and replaced. Tests put their own readers into
 * modelListReaders, where modelListReader looks them up by connection type on each read. That map
 * outlives a test, so a test sets the readers it relies on before it acts. Connections given
 * through accountConnections stay too, until the function that give() returned is called.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { beforeEach, expect, test } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { noteSignedOut } from '../platform/sign-in/signed-out.ts'
import { accountConnections } from './configurations/account-configurations.ts'
import { pickDefaultModel, setDefaultModel, setGrokAccountDefaultModel, settleDefaultModel } from './default-model.ts'
import { getDefaultModelURI, setDefaultModelURI } from './default-model-preference.ts'
import { fetchModel, fetchModelResultsForProviders } from './fetch-model.ts'
import { modelListReaders } from './model-lists/list-readers.ts'
import { allowToContinue, diskModelRoutes } from './model-routes.ts'
import { ok } from '@tesselwick/shared/result.ts'

// A new folder for each test clears the default model. The last test needs this, since it expects
// no default although earlier ones set some.
beforeEach(() => {
  const folder = mkdtempSync(path.join(tmpdir(), 'routing-'))
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: folder } as WorkspaceConfig)
})

/**
 * The id doubles as cacheIdentifier, so lists passed to cacheOf are keyed by connection id.
 */
const config = (id: string, type: AIProviderConfig['type'] = 'openai'): AIProviderConfig => ({
  id: AIProviderConfigIdSchema.parse(id),
  type,
  apiKey: 'k',
  baseURL: 'http://127.0.0.1:1',
  cacheIdentifier: id,
})
/**
 * An id without a list reads as undefined, like a connection that was never read, and writes are
 * dropped.
 */
const cacheOf = (lists: Record<string, AIGatewayModel[]>) => ({ read: (id: string) => lists[id], write: () => {} })
const captureException = () => {}

test('a chat goes through another connection only once the person has allowed it, and then all chats of its connection do', async () => {
  // Both connections have a cached list with both models, so findRoute answers each question here
  // without a request.
  const lists = Object.fromEntries(['a', 'b'].map((id) => [id, ['gpt-5', 'gpt-6'].map((model) => listedModel(model, { config: id }))]))
  const configs = [config('a'), config('b')]
  const ask = (model: string, from = 'company') => {
    const { uri: modelURI } = listedModel(model, { config: from })
    return fetchModel({ captureException, configs, modelCache: cacheOf(lists), modelRoutes: diskModelRoutes, modelURI })
  }
  expect(await ask('gpt-6')).toMatchObject({ error: { type: 'gateway-may-not-continue-error' } })
  // Permission belongs to the pair of connections, not to a model: asked for with gpt-6, it also
  // covers gpt-5, while chats from private still have to ask.
  allowToContinue({ from: config('company').id, through: config('b').id })
  expect(await ask('gpt-6')).toMatchObject({ value: { params: { providerConfigId: 'b' } } })
  expect(await ask('gpt-5')).toMatchObject({ value: { params: { providerConfigId: 'b' } } })
  expect(await ask('gpt-5', 'private')).toMatchObject({ error: { type: 'gateway-may-not-continue-error' } })
  // No list has gpt-4, so the route is none and fetchModel falls back to the original address,
  // whose connection isn't among the configs.
  expect(await ask('gpt-4')).toMatchObject({ error: { message: 'Provider config for company not found' } })
})

test('several lists keep their order, and a failed one names its connection', async () => {
  modelListReaders.set('jan', async ({ id }) => ok([listedModel('m', { config: id, provider: 'jan' })]))
  // 25 connections exceed the ten that are read at once, so later ones wait their turn and results
  // must be stored by index to keep their order. Number 3 keeps the openai reader, whose request
  // to the unused port fails.
  const configs = Array.from({ length: 25 }, (_, index) => config(`c${index}`, index === 3 ? 'openai' : 'jan'))
  const results = await fetchModelResultsForProviders(configs, { captureException, modelCache: cacheOf({}) })
  expect(results.map((result) => (result.ok ? result.value[0].params.providerConfigId : result.error.message))).toEqual(
    configs.map(({ id }, index) => (index === 3 ? 'Failed to fetch models for OpenAI' : id)),
  )
})

const ours = { author: 'tesselwick', provider: 'tesselwick' } as const
const auto = listedModel('auto', { ...ours, providerId: 'tesselwick/auto', tags: ['default'] })
const plain = listedModel('a')
const recommended = listedModel('b', { tags: ['recommended'] })
const everyday = listedModel('c', { tags: ['default'] })
// Each row holds a title, the catalog, replacingOurs and the expected model. In the first, auto
// wins from last place over two others tagged default, one of them also ours. With replacingOurs,
// a recommended model isn't enough, so the third gives undefined.
test.each([
  ['our automatic model first', [everyday, listedModel('x', { ...ours, tags: ['default'] }), auto], false, auto],
  ['a default of another author', [auto, everyday], true, everyday],
  ['nothing in place of ours but a default', [auto, recommended], true, undefined],
  ['a recommended one without a default', [plain, recommended], false, recommended],
  ['the first else', [plain], false, plain],
  [
    'none that only turns text into numbers or sound',
    ['nomic-embed-text:latest', 'whisper-large-v3'].map((id) => listedModel(id)).concat(plain),
    false,
    plain,
  ],
  ['nothing of nothing', [], false, undefined],
])('the default model is %s', (_, catalog, replacingOurs, expected) => {
  expect(pickDefaultModel(catalog, { replacingOurs })).toBe(expected)
})

test('signing in to a first account sets its model, but another key or account keeps the default', async () => {
  modelListReaders.set('grok-account', async ({ id }) =>
    ok([listedModel('grok-5', { config: id, provider: 'grok-account', tags: ['default'] })]),
  )
  const accounts = [config('g1', 'grok-account')]
  // The source is a function, so the g2 pushed later is seen without registering again.
  const leave = accountConnections['grok-account'].from(() => accounts).give()
  await setDefaultModel({ replacing: 'nothing' })
  expect(getDefaultModelURI()).toContain('providerConfigId=g1')
  // This model isn't ours, so neither an empty-only nor an ours-only replacement may touch it.
  setDefaultModelURI(plain.uri)
  await setDefaultModel({ replacing: 'nothing' })
  await setDefaultModel({ replacing: 'ours' })
  expect(getDefaultModelURI()).toBe(plain.uri)
  expect(await setGrokAccountDefaultModel({ accountId: 'g1' })).toBe('grok-5')
  // With g2 there are two accounts, so signing in to it sets nothing and the default stays with
  // g1.
  accounts.push(config('g2', 'grok-account'))
  expect(await setGrokAccountDefaultModel({ accountId: 'g2' })).toBeUndefined()
  expect(getDefaultModelURI()).toContain('providerConfigId=g1')
  leave()
})

test.each([
  { name: 'a model that the person chooses', act: () => setDefaultModelURI(plain.uri), stands: plain.uri },
  {
    name: 'our model, once they are signed in again,',
    act: () => accountConnections.tesselwick.from(() => [config('t', 'tesselwick')]).give(),
    stands: auto.uri,
  },
])('$name while a sign-out looks for another default is kept', async ({ act, stands }) => {
  setDefaultModelURI(auto.uri)
  let undo: unknown
  // Makes the change in the middle of setDefaultModel, while it waits for the list. The default is
  // ours at the start, so grok-5 would overwrite the change if the situation weren't checked again
  // after the read.
  modelListReaders.set('grok-account', async () => {
    undo = act()
    return ok([listedModel('grok-5', { config: 'g1', provider: 'grok-account', tags: ['default'] })])
  })
  const leave = accountConnections['grok-account'].from(() => [config('g1', 'grok-account')]).give()
  await setDefaultModel({ replacing: 'ours' })
  expect(getDefaultModelURI()).toBe(stands)
  leave()
  if (typeof undo === 'function') undo()
})

test('a default without its connection is kept if another one lists the model, and is otherwise replaced', async () => {
  let models = ['grok-5']
  modelListReaders.set('grok-account', async ({ id }) =>
    ok(models.map((model) => listedModel(model, { config: id, provider: 'grok-account' }))),
  )
  const leave = accountConnections['grok-account'].from(() => [config('here', 'grok-account')]).give()
  // This address names a connection that isn't given, while another lists the same model. The
  // default keeps the old address instead of being rewritten, and is replaced only once grok-5 is
  // gone from the list.
  const gone = listedModel('grok-5', { config: 'gone', provider: 'grok-account' }).uri
  setDefaultModelURI(gone)
  await settleDefaultModel()
  expect(getDefaultModelURI()).toBe(gone)
  models = ['grok-6']
  await settleDefaultModel()
  expect(getDefaultModelURI()).toContain('grok-6')
  leave()
})

test('new chats wait for an account that lost its sign-in, but not for one that the person signed out of', async () => {
  modelListReaders.set('openrouter', async ({ id }) => ok([listedModel('paid', { config: id, provider: 'openrouter', tags: ['default'] })]))
  const leave = accountConnections.tesselwick.from(() => [config('key', 'openrouter')]).give()
  const { uri } = listedModel('grok-5', { config: 'plan', provider: 'grok-account' })
  setDefaultModelURI(uri)
  // While plan is noted as signed out, the default waits for it although paid is available. The
  // empty list below withdraws that note, so the same call then replaces the default.
  noteSignedOut('grok-account', [{ providerConfigId: 'plan' }])
  await settleDefaultModel()
  expect(getDefaultModelURI()).toBe(uri)
  noteSignedOut('grok-account', [])
  await settleDefaultModel()
  expect(getDefaultModelURI()).toContain('paid')
  leave()
})

test('an account that is signed out while its list is read becomes no default', async () => {
  const accounts = [config('g1', 'grok-account')]
  modelListReaders.set('grok-account', async () => {
    // The account disappears after its list was requested and before the list arrives.
    accounts.pop()
    return ok([listedModel('grok-5', { config: 'g1', provider: 'grok-account', tags: ['default'] })])
  })
  // Gives out a copy each time, so an array fetched before the read still holds g1 and only asking
  // again shows that it is gone.
  const leave = accountConnections['grok-account'].from(() => [...accounts]).give()
  expect(await setGrokAccountDefaultModel({ accountId: 'g1' })).toBeUndefined()
  expect(getDefaultModelURI()).toBeUndefined()
  leave()
})
