/*
 * Checks which connection may continue a chat whose own connection may be absent, and which model
 * replaces one that is gone. `route` calls `routeModel` with defaults that a test overrides one at
 * a time: the chat asks for `gpt-5` on `company`, while the models belong to `a` and `b`. Most
 * tests leave `company` out of the connections, because its presence settles the result before
 * anything else is looked at.
 */
import { expect, test } from 'vitest'
import { listedModel } from './model.fixture.ts'
import type { AIGatewayModel } from './model.ts'
import type { AIProviderType } from './provider-type.ts'
import { findReplacement, routeModel, type ModelConnection, type ModelRoutes } from './route-model.ts'

const connection = (id: string, type: AIProviderType = 'openai') => ({ id, type }) as ModelConnection
const asked = listedModel('gpt-5', { config: 'company' })
const restricted = { message: 'Not on this plan', reason: 'plan' }
const [a, b] = ['a', 'b'].map((config) => listedModel('gpt-5', { config }))

type Given = { models?: AIGatewayModel[]; allowed?: string[]; unread?: string[]; uri?: typeof asked.uri }
/**
 * Answers are filed under `company` alone, so a chat from another connection finds none.
 */
const route = (connections: ModelConnection[], { allowed = [], models = [a, b], unread = [], uri = asked.uri }: Given = {}) =>
  routeModel({
    connections,
    models,
    routes: { company: allowed } as unknown as ModelRoutes,
    unread: unread as ModelConnection['id'][],
    uri,
  })

test('a chat stays with its own connection, whatever else was allowed', () => {
  expect(route([connection('a'), connection('company')], { allowed: ['a'] })).toEqual({ kind: 'exact', uri: asked.uri })
})

test('another connection of the kind that has the model is only offered, if possible one that has it without limits', () => {
  const barred = listedModel('gpt-5', { config: 'a', restricted })
  // `x` is of another type and drops out. `a` and `b` both have the model without limits, so the
  // order of the connections decides.
  expect(route([connection('x', 'google'), connection('a'), connection('b')])).toEqual({ kind: 'ask', offer: a })
  expect(route([connection('a'), connection('b')], { models: [barred, b] })).toEqual({ kind: 'ask', offer: b })
  // A restricted model is still offered if there is no other.
  expect(route([connection('a')], { models: [barred] })).toEqual({ kind: 'ask', offer: barred })
  expect(route([connection('a')], { models: [listedModel('gpt-6', { config: 'a' })] })).toEqual({ kind: 'none' })
  expect(route([connection('a')], { uri: 'nonsense' as typeof asked.uri })).toEqual({ kind: 'none' })
})

test('an answer holds for all chats of the former connection, until a list that was read lacks the model', () => {
  const here = [connection('a'), connection('b')]
  expect(route(here, { allowed: ['b'] })).toEqual({ kind: 'allowed', uri: b.uri })
  // The list of `b` is unread, so its lack of the model proves nothing. The address is then built
  // from the chat's own author, model id and provider, and must equal the one that the list would
  // have given.
  expect(route(here, { allowed: ['b'], models: [a], unread: ['b'] })).toEqual({ kind: 'allowed', uri: b.uri })
  expect(route(here, { allowed: ['b'], models: [a] })).toEqual({ kind: 'ask', offer: a })
  // `b` was read and lacks the model, so the next answer counts. The order of the answers decides
  // here, not that of the connections.
  expect(route(here, { allowed: ['b', 'a'], models: [a] })).toEqual({ kind: 'allowed', uri: a.uri })
  // An answer for `b` has no effect while `b` is of another type than the chat's provider.
  expect(route([connection('a'), connection('b', 'google')], { allowed: ['b'] })).toEqual({ kind: 'ask', offer: a })
  expect(route(here, { allowed: ['b'], uri: listedModel('gpt-5', { config: 'elsewhere' }).uri })).toEqual({ kind: 'ask', offer: a })
})

test('models whose ids are the same before the slash are told apart', () => {
  const llama = (id: string, config: string) => listedModel(`meta-llama/${id}`, { config, provider: 'together' })
  const models = [llama('Llama-3', 'a'), llama('Llama-4', 'a')]
  // The whole id must survive the trip through the address. If it were cut at the slash, the first
  // model would match as well and be offered.
  const found = route([connection('a', 'together')], { models, uri: llama('Llama-4', 'elsewhere').uri })
  expect(found).toEqual({ kind: 'ask', offer: models[1] })
})

// A candidate of the same version is accepted if it has no more qualifiers, as `gemini-3-pro` is
// for its preview. The beta ties with it on version, and the earlier one stays. `deepseek-chat`
// has no version, so nothing can be ranked against it.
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
