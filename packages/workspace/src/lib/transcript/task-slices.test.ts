/*
 * Checks how a task's log is cut into sections, when the work in a message last changed, and how
 * replies, running steps and model changes are put into words. Except for the table of excerpts,
 * the tests build a log through `createSession`: calls of `agent` and `user` add messages in the
 * order they are made, and that order decides the result. Expected times are read from the built
 * messages instead of being written out.
 */
import { describe, expect, test } from 'vitest'
import { DATA_PART_SAMPLES } from '../session-message/data-parts/samples.fixture.ts'
import type { MessageMetadata } from '../session-message/message.ts'
import { excerptOf } from './excerpt.ts'
import { latestStepIn } from './latest-step.ts'
import { modelChangeSincePreviousTurn } from './model-change.ts'
import { lastWrittenAt, taskSlices } from './task-slices.ts'
import { call, createSession, note, text } from './transcript.fixture.ts'

const fromChat = [note('fromChat', DATA_PART_SAMPLES.fromChat)]
/**
 * The kind matters: `endingOf` counts an error as a failure only if it isn't `aborted`.
 */
const failure = { kind: 'api-call' as const, message: '', classification: 'rate-limit' }

test('a task is split where its chat sent it more, and each part keeps its own end', () => {
  const { agent, messages, user } = createSession()
  user(fromChat)
  // The finish in 2027 is later than the next chat message, so `endedInIt` is false. The error is
  // therefore ignored, the line falls back to the step's explanation, and the end is cut to the
  // moment `second` was created.
  agent([call('bash', { explanation: 'Count them', command: 'ls' })], { finishedAt: new Date(Date.UTC(2027, 0)), error: failure })
  const second = user(fromChat)
  // With two summaries the later one gives the line, and either would win over the reply's text.
  agent([text('**Three** shops'), note('workSummary', { words: 'Found one' }), note('workSummary', { words: 'Found three' })])
  user(fromChat)
  // An error is read only if `lastAssistantTextIn` finds nothing, so the "x" of this failed reply
  // must not count as its answer.
  const last = agent([text('x')], { error: failure })
  expect(taskSlices(messages)).toEqual([
    {
      from: messages[0].id,
      startedAt: messages[0].metadata.createdAt,
      endedAt: second.metadata.createdAt,
      handedOn: true,
      line: 'Count them',
    },
    { from: second.id, startedAt: second.metadata.createdAt, endedAt: messages[3].metadata.finishedAt, line: 'Found three' },
    expect.objectContaining({ failed: true, line: 'The provider is receiving too many requests', endedAt: new Date(lastWrittenAt(last)) }),
  ])
  expect(taskSlices([])).toEqual([])
})

const aborted = (reason: string) => ({ error: { kind: 'aborted' as const, message: 'Aborted', reason } })
const hours = (count: number) => count * 3_600_000

test('a task that went on stays one part, which leaves out the rest, and one that was stopped for good says so', () => {
  const { agent, messages, user } = createSession()
  user(fromChat)
  const cut = agent([text('Let me ')], aborted('app'))
  // Measured from the last write, not from the creation of the reply, because `resumesIn`
  // subtracts `lastWrittenAt`.
  const next = new Date(lastWrittenAt(cut).valueOf() + hours(14))
  agent([text('see.')], { createdAt: next, finishedAt: next })
  // As earlier versions recorded it.
  user([note('fromChat', { kind: 'message', text: 'The app was closed while you were at work. Go on from where you were.' })])
  // The message before this has the `WENT_ON` text, so it opens no section and this call belongs
  // to the first one. The reply "see." had neither an error nor a stopped call, so no second rest
  // is added to the 14 hours.
  agent([call('bash', {}, { state: 'output-error', errorText: 'This action was stopped by you.' })])
  user(fromChat)
  agent([text('Did it')])
  const [first, second, ...more] = taskSlices(messages)
  expect(first).toMatchObject({ from: messages[0].id, restedMs: hours(14), stopped: true })
  expect(second).toMatchObject({ line: 'Did it' })
  // Only a section followed by another can be `stopped`.
  expect(second).not.toHaveProperty('stopped')
  expect(more).toEqual([])
})

test('a summary written later changes no end', () => {
  const late = new Date(Date.UTC(2030, 0))
  const { agent } = createSession()
  // The note's own metadata is replaced, which dates the summary to 2030, long after the reply
  // finished.
  const reply = agent([text('Done'), { ...note('workSummary', { words: 'Did it' }), metadata: { createdAt: late } }])
  expect(lastWrittenAt(reply)).toBe(reply.metadata.finishedAt?.getTime())
})

test.each([
  ['\n## A **fine** day\nmore', 'A fine day'],
  ['```files\na/b.md\n```\nHere it is', 'Here it is'],
  ['```files\na/b.md\n```', 'Wrote b.md'],
  ['````files\na/b.md\nc.md\n````', 'Wrote 2 files: b.md, c.md'],
  ['```message\nto: Sam\n\nHello *Sam*\n```', 'Hello Sam'],
  ['```sh\n\nls -la', 'ls -la'],
  ['| Model | Price |\n| --- | --- |\n| A | 1 |', 'Model · Price'],
  ['<p align="center">\n\n![logo](a.png)\n\n---\nThe plan', 'The plan'],
  ['x'.repeat(100), 'x'.repeat(90)],
  ['', ''],
])('the reply %j is read as %j', (reply, line) => expect(excerptOf(reply)).toBe(line))

test('a working task is described by its newest complete label', () => {
  const { agent, messages } = createSession()
  agent([call('bash', { activity: 'Comparing', explanation: 'x' })])
  // This input is still streaming, so "Wri" may be half a word, and the label from the earlier
  // message is expected instead.
  agent([call('bash', { activity: 'Wri' }, { state: 'input-streaming' })])
  expect(latestStepIn(messages)).toBe('Comparing')
  expect(latestStepIn([])).toBeUndefined()
})

describe('a session moves to another model', () => {
  const model = { canonicalId: 'b-2', name: 'B', params: { provider: 'openai' } }
  const recorded = (canonicalId: string, provider: string) => ({ uri: 'u', canonicalId, params: { provider }, name: 'A', contextLength: 9 })
  const changed = (metadata?: Partial<MessageMetadata>) => {
    const { agent, messages, user } = createSession()
    if (metadata) agent('Hi', metadata)
    user('Go')
    return modelChangeSincePreviousTurn({ messages, model })
  }
  test('only when its last reply asked another one', () => {
    expect(changed()).toBeUndefined()
    expect(changed({ modelId: 'b-2' })).toBeUndefined()
    expect(changed({ modelId: 'b-2', aiGatewayModel: recorded('b-2', 'openai') })).toBeUndefined()
    // The model id is equal, but the provider differs, and that alone counts as a change.
    expect(changed({ modelId: 'b-2', aiGatewayModel: recorded('b-2', 'azure') })).toEqual({
      from: { modelId: 'b-2', name: 'A', contextLength: 9, provider: 'azure' },
      to: { modelId: 'b-2', name: 'B', provider: 'openai' },
    })
    expect(changed({ modelId: 'unknown', providerId: 'unknown' })).toBeUndefined()
    // Like after a run that reached its limit of steps.
    expect(changed({ modelId: 'synthetic', providerId: 'system', synthetic: true })).toBeUndefined()
  })
})
