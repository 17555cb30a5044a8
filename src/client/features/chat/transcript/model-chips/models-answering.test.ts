/*
 * Checks how the metadata of replies is grouped into one usage per requested model, and how a
 * usage becomes a short name and the rows of a card. The replies come from a session with partial
 * metadata, so grouping, naming and row building are mostly tested as one chain, without
 * rendering.
 */
import { expect, test } from 'vitest'
import type { MessageMetadata } from '@tesselwick/workspace/lib/session-message/message.ts'
import { createSession } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { getModelInfoRows, recordedModelRows } from './model-info-rows.ts'
import { modelsAnswering, runUsage, usageName } from './models-answering.ts'

const repliesOf = (...replies: Partial<MessageMetadata>[]) => {
  const session = createSession()
  return replies.map((metadata) => session.agent([], metadata))
}
const auto = { uri: 'tesselwick:auto', canonicalId: 'auto', providerId: 'tesselwick/auto', name: 'Tesselwick Auto' }

test('the first and the last model of a series are each summed over all their replies', () => {
  const replies = repliesOf(
    { modelId: 'a', modelIdServed: 'x' },
    { modelId: 'b' },
    { modelId: 'a', modelIdServed: 'y' },
    { modelId: 'synthetic', synthetic: true },
    {},
  )
  // The kind stays `ordinary` although `x` and `y` answered, because these replies carry no
  // `aiGatewayModel` to judge a substitution by.
  expect(runUsage(replies, 'first')).toMatchObject({ kind: 'ordinary', modelId: 'a', served: [{ providerId: 'x' }, { providerId: 'y' }] })
  // The synthetic and the empty reply are dropped before picking, so the last model is that of the
  // third reply, again `a`.
  expect(runUsage(replies, 'last')).toEqual(runUsage(replies, 'first'))
  expect(runUsage(repliesOf({}, { modelId: 'a', synthetic: true }, { modelId: 'unknown' }), 'last')).toBeUndefined()
})

test('a model chosen by a router is distinguished from another model served by a provider', () => {
  const routed = repliesOf({ modelId: 'auto', aiGatewayModel: auto, modelIdServed: 'gpt-5' })
  const replaced = repliesOf({ modelId: 'gpt-5', aiGatewayModel: { uri: 'openai:gpt-5', name: 'GPT 5' }, modelIdServed: 'openai/gpt-4' })
  const usages = modelsAnswering([...routed, ...replaced])
  // Usages are sorted by requested uri, so `openai:gpt-5` comes before `tesselwick:auto` although
  // the routed reply was passed first.
  expect(usages.map((usage) => [usage.kind, usageName(usage)])).toEqual([
    ['substituted', 'GPT 4'],
    ['routed', 'Auto'],
  ])
})

test('a model’s card shows which one answered, which one was requested and where', () => {
  const gpt = { uri: 'openai:gpt-5', name: 'GPT 5', providerName: ' OpenAI ' }
  const rowsOf = (...replies: Partial<MessageMetadata>[]) =>
    modelsAnswering(repliesOf(...replies)).map((usage) => getModelInfoRows(usage).map(({ label, value }) => `${label} ${value}`))
  expect(rowsOf({ modelId: 'gpt-5', aiGatewayModel: gpt })).toEqual([['Model: GPT 5', 'Provider: OpenAI', 'Model ID: gpt-5']])
  // Without a requested or a served record, there is neither a provider nor an id to add.
  expect(rowsOf({ modelId: 'gpt-5' })).toEqual([['Model: GPT 5']])
  expect(rowsOf({ modelId: 'gpt-5', aiGatewayModel: gpt, modelIdServed: 'gpt-4' })).toEqual([
    ['Model: GPT 4', 'You asked for: GPT 5', 'Provider: OpenAI', 'Model ID: gpt-4'],
  ])
  const routed = ['gpt-5', 'qwq'].map((modelIdServed) => ({ modelId: 'auto', aiGatewayModel: auto, modelIdServed }))
  // Both replies share one requested uri and form one usage. Only the first line of a group has a
  // label, hence the leading spaces.
  expect(rowsOf(...routed)).toEqual([['Tesselwick Auto chose: GPT 5', ' QwQ', 'Model ID: gpt-5', ' qwq']])
  expect(recordedModelRows({ modelId: 'Phi', name: 'Phi' })).toEqual([{ label: 'Model:', value: 'Phi' }])
})
