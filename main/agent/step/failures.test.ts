/*
 * Checks the rules that follow a failed step: what the session does next, how long it waits, what
 * a provider's headers ask for and whether a full disk is behind an error. Most cases are table
 * rows that go through one function each. Replies are built by hand, and the time against which
 * headers are read is fixed, so no provider is needed.
 */
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, test } from 'vitest'
import { getErrorAction, isOurConcurrencyLimit, retryWait } from './error-action.ts'
import { failureOf, readRetryHeaders } from './request-failure.ts'
import { TooLongError } from '../window/cut-history.ts'
import { isStorageFullError } from './storage-full.ts'

/**
 * The error is an `api-call` unless a row names another `kind`, because the row's fields are
 * spread last. With `undefined`, the metadata has no `error` at all, which gives `continue`.
 */
function reply(
  error: Partial<MessageError> | undefined,
  { provider = 'openai', refusedMedia }: { provider?: string; refusedMedia?: string[] } = {},
) {
  const aiGatewayModel = { uri: 'x', params: { provider } }
  const metadata = { createdAt: new Date(), sessionId: 'ses_x' as SessionId, aiGatewayModel, ...(refusedMedia && { refusedMedia }) }
  return { metadata: { ...metadata, ...(error && { error: { kind: 'api-call', message: 'No', ...error } as MessageError }) } }
}
const body = (error: object) => JSON.stringify({ error })
const ours = { provider: 'tesselwick' }

// Several rows pin the order of the rules: a rate limit alone gives `retry`, but `shouldRetry:
// false` is checked earlier and gives `stop`. A 404 reaches the last rule: from another provider
// it is a 4xx other than 408 and 409, so `stop`; from ours, without a body, `retryable` isn't
// false, so `retry`.
test.each<[string, ReturnType<typeof reply>, string]>([
  ['no error', reply(undefined), 'continue'],
  ['our platform at its limit', reply({ responseBody: body({ code: 'concurrency-limit', message: '' }) }, ours), 'wait'],
  ['the same words of another provider', reply({ statusCode: 400, responseBody: body({ code: 'concurrency-limit' }) }), 'stop'],
  ['a stop', reply({ kind: 'aborted', reason: 'person' }), 'stop'],
  ['a full disk', reply({ kind: 'disk-full' }), 'stop'],
  ['a loop', reply({ kind: 'repetition' }), 'stop'],
  ['what a program tried again itself', reply({ url: 'claude-account://', classification: 'transient' }), 'stop'],
  ['a prompt too long for that program', reply({ url: 'claude-account://', classification: 'context-overflow' }), 'retry'],
  ['throttled, and told not to ask again', reply({ statusCode: 429, classification: 'rate-limit', shouldRetry: false }), 'stop'],
  ['throttled', reply({ statusCode: 429, classification: 'rate-limit' }), 'retry'],
  ['a refused key, though told to ask again', reply({ classification: 'auth', shouldRetry: true }), 'stop'],
  ['told to ask again', reply({ statusCode: 404, classification: 'unknown', shouldRetry: true }), 'retry'],
  ['one file refused', reply({ classification: 'unsendable-content' }, { refusedMedia: ['a'] }), 'retry'],
  ['a file refused, and told not to ask again', reply({ statusCode: 400, shouldRetry: false }, { refusedMedia: ['a'] }), 'retry'],
  ['all media refused', reply({ classification: 'unsendable-content' }), 'stop'],
  ['a prompt too long', reply({ classification: 'context-overflow' }), 'retry'],
  ['a prompt too long, and told not to ask again', reply({ classification: 'context-overflow', shouldRetry: false }), 'retry'],
  ['a prompt that can’t be made shorter', reply(failureOf(new TooLongError('Long')).error), 'stop'],
  ['something else', reply({ kind: 'unknown', classification: 'unknown' }), 'error'],
  ['a call of no tool', reply({ kind: 'no-such-tool' }), 'retry'],
  ['no money, in capitals', reply({ statusCode: 500, responseBody: body({ message: 'INSUFFICIENT BALANCE' }) }), 'stop'],
  ['our platform, without a word', reply({ statusCode: 404 }, ours), 'retry'],
  ['our platform, for good', reply({ statusCode: 500, responseBody: body({ retryable: false }) }, ours), 'stop'],
  ['a timeout of the server', reply({ statusCode: 408 }), 'retry'],
  ['a wrong address', reply({ statusCode: 404 }), 'stop'],
  ['a server error', reply({ statusCode: 500 }), 'retry'],
  [
    'a model that doesn’t fit into the memory',
    reply({ statusCode: 500, classification: 'transient', responseBody: body({ message: 'model requires more system memory (9 GiB)' }) }),
    'stop',
  ],
  ['a missing key', reply({ kind: 'api-key' }), 'stop'],
])('what the run does after %s', (_, message, action) => expect(getErrorAction(message).type).toBe(action))

test('delays double up to ten seconds, or last as long as the provider reasonably asks for', () => {
  // The own delay is 1000 in all three. Asking for 500 can't shorten it, 60,000 replaces it, and
  // 3,600,000 is above the limit of 120,000 and is ignored rather than cut down.
  expect([500, 60_000, 3_600_000].map((asked) => retryWait(1, 1000, asked))).toEqual([1000, 60_000, 1000])
  // The fifth delay would be 1000 * 2 ** 4 = 16,000, so the cap applies.
  expect([1, 2, 3, 4, 5].map((retry) => retryWait(retry, 1000))).toEqual([1000, 2000, 4000, 8000, 10_000])
  expect(isOurConcurrencyLimit(reply({ responseBody: '<html>' }, ours))).toBe(false)
})

const now = Date.parse('2026-01-01T00:00:00Z')
// Header names match in any case, and valid milliseconds win over seconds. A negative value is
// passed over, while a date in the past means no wait. `toEqual` ignores undefined fields, so `{}`
// means that nothing was understood.
test.each<[Record<string, string>, object]>([
  [{ 'Retry-After-Ms': '1500', 'retry-after': '9' }, { retryAfterMs: 1500 }],
  [{ 'retry-after-ms': '-1', 'retry-after': '2' }, { retryAfterMs: 2000 }],
  [{ 'retry-after': 'Thu, 01 Jan 2026 00:00:10 GMT' }, { retryAfterMs: 10_000 }],
  [{ 'retry-after': 'Thu, 01 Jan 2025 00:00:10 GMT' }, { retryAfterMs: 0 }],
  [{ 'retry-after': 'soon', 'x-should-retry': 'TRUE' }, {}],
  [{ 'X-Should-Retry': 'false' }, { shouldRetry: false }],
])('headers %j', (headers, told) => expect(readRetryHeaders(headers, now)).toEqual(told))

test('a full disk is recognised as the cause of other errors', () => {
  const full = Object.assign(new Error('write'), { code: 'ENOSPC' })
  expect(isStorageFullError(new Error('a', { cause: new Error('b', { cause: full }) }))).toBe(true)
  // The sum is 781, whose lowest byte is 13, so comparing the whole number with 13 would miss it.
  expect(isStorageFullError(Object.assign(new Error('x'), { errcode: 13 + 256 * 3 }))).toBe(true)
  expect(isStorageFullError(new Error('x', { cause: 'ENOSPC' }))).toBe(false)
})
