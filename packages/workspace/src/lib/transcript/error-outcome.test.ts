import { expect, test } from 'vitest'
import type { MessageError } from '../session-message/message.ts'
import { errorOutcomeOf } from './error-outcome.ts'
import { createSession, text } from './transcript.fixture.ts'

const error = (kind: MessageError['kind'], more: Partial<MessageError> = {}): MessageError => ({ kind, message: '', ...more })
const limit = error('api-call', { classification: 'rate-limit' })
const refused = error('api-call', { classification: 'auth' })
const full = error('api-call', { responseBody: '{"error":{"code":"concurrency-limit"}}' })

/** `after` are the replies after the failed one: an error, words, or an empty attempt. */
test.each<[string, MessageError, after: (MessageError | string)[], string, string]>([
  ['a stop', error('aborted', { reason: 'person' }), [], 'Stopped by you', 'none'],
  ['a time-out', error('aborted', { reason: 'timeout' }), [], 'Timed out', 'card'],
  ['a time-out that was made good', error('aborted', { reason: 'timeout' }), ['x'], 'Timed out', 'none'],
  ['a stop of another build', error('aborted', { reason: 'constructor' }), [], 'Stopped', 'none'],
  ['a limit', limit, [], 'Error: rate limit', 'card'],
  ['a limit, trying again', limit, [''], 'Retried: rate limit', 'online-retry'],
  ['a limit, tried again', limit, ['x'], 'Retried: rate limit', 'none'],
  ['a refusal said twice', refused, [refused], 'Repeated: auth', 'none'],
  ['two failures without a class', error('unknown'), [error('unknown')], 'Error: unknown', 'card'],
  ['no capacity', full, [], 'Waited for capacity', 'card'],
  ['no capacity for a while', full, ['x'], 'Waited for capacity', 'nothing'],
  ['a page in place of JSON', error('api-call', { responseBody: '<html>' }), [], 'Error: api call', 'card'],
  ['JSON of another form', error('api-call', { responseBody: '{"error":"concurrency-limit"}' }), [], 'Error: api call', 'card'],
])('%s', (_, failure, after, cause, draws) => {
  const { agent, transcript } = createSession()
  agent([], { error: failure })
  for (const next of after) agent(typeof next === 'string' && next ? [text(next)] : [], typeof next === 'string' ? {} : { error: next })
  const [message, next] = transcript()
  expect(errorOutcomeOf(message, { isLive: false, lastMessageId: transcript().at(-1)?.id, next })).toEqual({ cause, draws })
})
