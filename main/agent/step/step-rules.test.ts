import { ok } from '@tesselwick/shared/result.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { APICallError } from 'ai'
import { expect, test } from 'vitest'
import { fetchWithActivity } from './activity.ts'
import { createThoughtReader } from './inline-thoughts.ts'
import { isNativeSearchPart, type SearchMark } from './native-search.ts'
import { inputParseDue } from './reply-writer.ts'
import { failureOf } from './request-failure.ts'
import { nextToolCallBatch, toolCallActorId, withoutFinishedToolCall } from './tool-calls.ts'
import { opensTypedTurn, outputLimitRun } from './turn-note.ts'

const sessionId = StoreId.newSessionId()
const callOf = (name: string): ToolPart => ({
  type: `tool-${name}`,
  toolCallId: 'same',
  state: 'input-available',
  metadata: { id: StoreId.newPartId(), createdAt: new Date(), messageId: StoreId.newMessageId(), sessionId },
})
const toolOf = ({ type }: { type: string }) => ({ execute: async () => ok(), readOnly: type === 'tool-read', timeoutMs: () => 1 })

test.each([
  ['read read write read', '2 1 1'],
  ['write read', '1 1'],
  [Array.from({ length: 20 }, () => 'read').join(' '), '8 8 4'],
])('calls %s run in batches of %s', (names, sizes) => {
  let queue: readonly ToolPart[] = names.split(' ').map(callOf)
  const batches: number[] = []
  while (queue.length) {
    const batch = nextToolCallBatch(queue, toolOf)
    batches.push(batch.length)
    for (const part of batch) {
      const left = withoutFinishedToolCall(
        { runningToolCallActorIds: batch.map(toolCallActorId), toolCallQueue: queue },
        toolCallActorId(part),
      )
      // A provider may give two calls the same id. Only the one that ended is removed.
      expect([left.toolCallQueue.length, left.runningToolCallActorIds.length]).toEqual([queue.length - 1, batch.length - 1])
      queue = left.toolCallQueue
    }
  }
  expect(batches.join(' ')).toBe(sizes)
})

const message = (role: SessionMessage['role'], metadata: object = {}, type = 'text') =>
  ({
    role,
    metadata: role === 'assistant' ? { finishedAt: new Date(), ...metadata } : metadata,
    parts: [{ type, text: 'x' }],
  }) as unknown as SessionMessage
const person = message('user')
const cut = message('assistant', { finishReason: 'length' })
const failed = message('assistant', { error: { kind: 'api-call' } })

test.each<[string, SessionMessage[], boolean, number]>([
  ['a typed message', [person], true, 0],
  ['its failed first step', [person, failed], true, 0],
  ['a finished step', [person, message('assistant')], false, 0],
  ["a task's news", [person, message('user', {}, 'data-taskEvent')], false, 0],
  ['a message in between', [person, message('user', { joinedMidTurn: true })], false, 0],
  ['two cut replies around a failed one', [person, cut, failed, cut], false, 2],
  ['a cut reply that went on', [person, cut, message('assistant', { finishReason: 'tool-calls' })], false, 0],
  ['nothing', [], false, 0],
])('after %s', (_, messages, opens, run) => expect([opensTypedTurn(messages), outputLimitRun(messages)]).toEqual([opens, run]))

test('a provider’s own searches are distinguished from the app’s calls', () => {
  const native = new Set<string>()
  const isNative = (part: SearchMark) => isNativeSearchPart(part, new Set(['read_file']), native)
  expect([
    isNative({ type: 'tool-input-start', id: 'a', toolName: 'WebSearch' }),
    isNative({ type: 'tool-input-delta', id: 'a' }),
    isNative({ type: 'tool-call', toolCallId: 'a', toolName: 'WebSearch', providerExecuted: true }),
    isNative({ type: 'tool-result', toolCallId: 'a', toolName: 'WebSearch', providerExecuted: true }),
  ]).toEqual([true, true, true, true])
  expect([
    isNative({ type: 'tool-input-start', id: 'b', toolName: 'read_file' }),
    isNative({ type: 'tool-call', toolCallId: 'b', toolName: 'read_file' }),
    isNative({ type: 'text-delta', id: 'a' }),
    isNativeSearchPart({ type: 'tool-input-start', id: 'c', toolName: 'x' }, undefined, native),
  ]).toEqual([false, false, false, false])
})

test('progress is reported at most once a second, and the bytes do not change', async () => {
  let clock = 0
  let told = 0
  const pieces = [': wait\n', ': wait\n', ': wait\n', 'data: x']
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      const piece = pieces.shift()
      clock += 600
      if (piece) controller.enqueue(new TextEncoder().encode(piece))
      else controller.close()
    },
  })
  const answers = [new Response(body, { status: 206 }), new Response(null, { status: 204 })]
  const fetch = fetchWithActivity({ fetch: async () => answers.shift()!, now: () => clock, onActivity: () => told++ })
  const answer = await fetch('http://x')
  expect([answer.status, await answer.text(), told]).toEqual([206, ': wait\n: wait\n: wait\ndata: x', 2])
  expect((await fetch('http://x')).status).toBe(204)
})

test('a refused file stays out, together with those refused before', () => {
  const refusal = new APICallError({
    message: 'Could not process image',
    requestBodyValues: {},
    responseBody: '{"error":{"code":"invalid_image"}}',
    statusCode: 400,
    url: 'http://x/v1?key=secret',
  })
  expect(failureOf(refusal, { sent: ['a', 'b'], leftOut: ['c'], untried: ['b'] })).toMatchObject({
    refusedMedia: ['c', 'b'],
    error: { url: 'http://x/v1' },
  })
  expect(failureOf(refusal).refusedMedia).toBeUndefined()
  const all = new APICallError({ message: 'Too many images provided', url: 'x', requestBodyValues: {}, statusCode: 400 })
  expect(failureOf(all, { leftOut: ['a'], sent: ['b', 'c', 'd'], untried: [] }).refusedMedia).toEqual(['a', 'b', 'c'])
})

test('a key that a provider repeats in its error does not appear in the chat', () => {
  const message = `Incorrect API key: sk-ant-${'a1'.repeat(20)}`
  const refusal = new APICallError({
    message,
    requestBodyValues: {},
    responseBody: JSON.stringify({ message }),
    statusCode: 401,
    url: 'http://x',
  })
  expect(JSON.stringify(failureOf(refusal))).not.toContain('sk-ant')
})

test('a growing input is parsed at once, and then only from time to time', () => {
  expect(inputParseDue({ parsedAt: -Infinity, unparsed: 1 }, 0)).toBe(true)
  expect(inputParseDue({ parsedAt: 1000, unparsed: 10 }, 1100)).toBe(false)
  expect(inputParseDue({ parsedAt: 1000, unparsed: 10 }, 1300)).toBe(true)
  expect(inputParseDue({ parsedAt: 1000, unparsed: 5000 }, 1001)).toBe(true)
})

test.each([
  ['<think>Who asks?</think>\n\nHello', 'Who asks?', 'Hello'],
  ['\n<thinking>a < b</thinking>', 'a < b', ''],
  ['<think>Cut </thi', 'Cut </thi', ''],
  ['<think>\n\n</think>\n\nHello', '', 'Hello'],
  ['The tag <think> opens a thought</think>', '', 'The tag <think> opens a thought</think>'],
  ['<thin', '', '<thin'],
  [' <b>Hi</b> ', '', ' <b>Hi</b> '],
])('a model that writes %j thinks %j and says %j, however the text arrives', (written, thought, said) => {
  for (let size = 1; size <= written.length; size++) {
    const read = createThoughtReader()
    const pieces = written.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? []
    const parts = [
      ...read({ type: 'text-start', id: '0' }),
      ...pieces.flatMap((text) => read({ type: 'text-delta', id: '0', text })),
      ...read({ type: 'text-end', id: '0' }),
    ]
    const wordsOf = (type: string) => parts.map((part) => (part.type === type && 'text' in part ? part.text : '')).join('')
    expect([wordsOf('reasoning-delta'), wordsOf('text-delta')]).toEqual([thought, said])
    expect(parts.filter(({ type }) => type === 'reasoning-start' || type === 'reasoning-end')).toHaveLength(thought ? 2 : 0)
  }
})
