import { expect, test } from 'vitest'
import { listedModel } from './model.fixture.ts'
import type { AIProviderType } from './provider-type.ts'
import { findReplacement, routeKeyOf, routeModel, type ModelConnection, type ModelRoutes } from './route-model.ts'

const connection = (id: string, type: AIProviderType = 'openai') => ({ id, type }) as ModelConnection
const asked = listedModel('gpt-5', { config: 'elsewhere' })
const restricted = { message: 'Not on this plan', reason: 'plan' }
const remember = (config: string, id = 'gpt-5') => ({ [routeKeyOf('openai', id)]: config }) as ModelRoutes
const route = (
  connections: ModelConnection[],
  models = [listedModel('gpt-5', { config: 'a' })],
  routes: ModelRoutes = {},
  uri = asked.uri,
) => routeModel({ connections, models, routes, uri })

test('the address’s own connection is preferred to a remembered one', () => {
  expect(route([connection('a'), connection('elsewhere')], [], remember('a'))).toEqual({ kind: 'exact', uri: asked.uri })
})

test('a remembered connection is used even if it lists nothing, but never one of another kind', () => {
  expect(route([connection('b')], [], remember('b'))).toEqual({ kind: 'remembered', uri: listedModel('gpt-5', { config: 'b' }).uri })
  expect(route([connection('b', 'google')], [], remember('b'))).toEqual({ kind: 'none' })
})

test('the first connection of the kind that offers the model freely is found', () => {
  const connections = [connection('x', 'google'), connection('a'), connection('b')]
  const [free, barred] = [listedModel('gpt-5', { config: 'b' }), listedModel('gpt-5', { config: 'a', restricted })]
  expect(route(connections, [free, barred])).toMatchObject({ kind: 'found', providerConfigId: 'b', uri: free.uri })
  expect(route(connections, [listedModel('gpt-5', { config: 'b', restricted }), barred])).toMatchObject({ providerConfigId: 'a' })
  expect(route(connections, [listedModel('gpt-6', { config: 'a' })])).toEqual({ kind: 'none' })
  expect(route(connections, [], {}, 'nonsense' as typeof asked.uri)).toEqual({ kind: 'none' })
})

test('models whose ids are the same before the slash are routed separately', () => {
  const llama = (id: string, config: string) => listedModel(`meta-llama/${id}`, { config, provider: 'together' })
  const connections = [connection('a', 'together')]
  const models = [llama('Llama-3', 'a'), llama('Llama-4', 'a')]
  const found = route(connections, models, {}, llama('Llama-4', 'elsewhere').uri)
  expect(found).toMatchObject({ kind: 'found', key: 'together/meta-llama/Llama-4', uri: models[1].uri })
})

test.each([
  ['gpt-5.8', ['gpt-5.7', 'gpt-5.9', 'gpt-5.8'], 'gpt-5.9'],
  ['gemini-3-pro', ['gemini-4-pro-preview'], undefined],
  ['gemini-3-pro-preview', ['gemini-3-pro', 'gemini-3-pro-beta'], 'gemini-3-pro'],
  ['deepseek-chat', ['deepseek-chat', 'deepseek-v4'], undefined],
])('%s is gone: from %j a person gets %s', (id, listed, replacement) => {
  expect(
    findReplacement(
      id,
      listed.map((one) => listedModel(one)),
    )?.canonicalId,
  ).toBe(replacement)
})
