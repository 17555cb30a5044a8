/*
 * Checks how replies are gathered by the model they asked for, and how each usage is classed and
 * named. The replies are made in one session from metadata alone, without any parts.
 */
import { expect, test } from 'vitest'
import type { MessageMetadata } from '@tesselwick/workspace/lib/session-message/message.ts'
import { createSession } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { modelsAnswering, runUsage, usageName } from './models-answering.ts'

const repliesOf = (...replies: Partial<MessageMetadata>[]) => {
  const session = createSession()
  return replies.map((metadata) => session.agent([], metadata))
}
const auto = { uri: 'tesselwick:auto', canonicalId: 'tesselwick/auto', name: 'Tesselwick Auto' }

test('the first and the last model of a run are summed over all their replies', () => {
  // The synthetic reply and the one without a model are passed over at the end, so the last model
  // is `a`, like the first. Its served ids `x` and `y` are gathered across the `b` between them.
  const replies = repliesOf(
    { modelId: 'a', modelIdServed: 'x' },
    { modelId: 'b' },
    { modelId: 'a', modelIdServed: 'y' },
    { modelId: 'synthetic', synthetic: true },
    {},
  )
  expect(runUsage(replies, 'first')).toMatchObject({ kind: 'ordinary', modelId: 'a', served: [{ providerId: 'x' }, { providerId: 'y' }] })
  expect(runUsage(replies, 'last')).toEqual(runUsage(replies, 'first'))
  expect(runUsage(repliesOf({}, { modelId: 'a', synthetic: true }), 'last')).toBeUndefined()
})

test('a router that chose and a provider that served another model are told apart', () => {
  const routed = repliesOf({ modelId: 'auto', aiGatewayModel: auto, modelIdServed: 'gpt-5' })
  const replaced = repliesOf({ modelId: 'gpt-5', aiGatewayModel: { uri: 'openai:gpt-5', name: 'GPT 5' }, modelIdServed: 'gpt-4' })
  const usages = modelsAnswering([...routed, ...replaced])
  // The substituted usage comes first although the routed reply went in first, and its name
  // follows the served `gpt-4`, not the requested `GPT 5`.
  expect(usages.map((usage) => [usage.kind, usageName(usage)])).toEqual([
    ['substituted', 'GPT 4'],
    ['routed', 'Auto'],
  ])
})
