/*
 * Checks the words for how connecting ended, and for a chat turn that a plan account's limit or
 * missing plan has stopped. Times are compared with a fixed `NOW`, so the results don't depend on
 * the day the tests run. `failed` builds the chat message that `planAccountStop` and
 * `lastPlanAccountStop` read, and the text functions then put the stop into a sentence.
 */
import { expect, test } from 'vitest'
import { connectNote } from './connect-note.ts'
import { claudeWaitingLine, connectLine, connectToast, usageLimitReason } from './connect-words.ts'
import { lastPlanAccountStop, planAccountNoteText, planAccountStop, planAccountStopLine } from './plan-account-stop.ts'

/**
 * Without a zone this is read as local time, as are the dates from `at`, so the expected hours
 * hold in other time zones too.
 */
const NOW = new Date('2026-03-03T12:00:00')
/**
 * Months count from 0, so 2 is March, and the minutes are fixed: `at(3, 15)` is March 3 at 15:05.
 */
const at = (day: number, hour: number) => new Date(2026, 2, day, hour, 5)
/**
 * Time formatting can put a narrow no-break space before AM and PM. Replacing it lets the expected
 * texts use ordinary spaces.
 */
const plain = (words: string | undefined) => words?.replaceAll('\u202F', ' ')

// Seen from noon on March 3, the wording gets coarser with distance: a time on the same day,
// "tomorrow", a weekday three days ahead, and only a date after eight days.
test.for([
  [at(3, 15), 'around 3:05 PM'],
  [at(4, 9), 'tomorrow at 9:05 AM'],
  [at(6, 9), 'Friday at 9:05 AM'],
  [at(11, 9), 'March 11'],
] as const)('an exhausted plan says when it renews: %s', ([resets, words]) => {
  expect(plain(usageLimitReason('claude', resets.toISOString(), NOW))).toBe(
    `Your Claude plan hit its limit, and Claude says it resets ${words}.`,
  )
})

test('a failed sign-in only says what helps if that is known', () => {
  const offline = { kind: 'failed', isForPerson: true, message: "Grok can't be reached right now." } as const
  // Without `isForPerson` the message is technical, so the line stays general and the toast has no
  // description.
  const odd = { kind: 'failed', message: 'ECONNRESET at 0x1' } as const
  expect([connectLine(offline, 'grok'), connectToast(offline, 'grok')?.description]).toEqual(
    Array(2).fill('Grok can’t be reached right now.'),
  )
  expect([connectLine(odd, 'grok'), connectToast(odd, 'grok')?.description]).toEqual(['Something went wrong. Try again.', undefined])
  expect(connectToast({ kind: 'canceled' }, 'grok')).toBe(undefined)
  expect(connectNote(odd, 'grok')).toBe(undefined)
})

// A total of 0 must give 0% and not the NaN of a division by zero. With 50 of 100 the line says
// 50%.
test('Claude Code’s download is counted from the start', () => {
  const downloading = (received: number, total: number) =>
    claudeWaitingLine({ kind: 'not-installed', canInstall: true, finishing: true, install: { state: 'downloading', received, total } })
  expect([downloading(0, 0), downloading(50, 100)]).toEqual([0, 50].map((share) => `Getting Claude Code ready, ${share}% done`))
})

/**
 * Taken from the parameter of `planAccountStop`, so the test data keeps to the type that the
 * function accepts.
 */
type Failure = NonNullable<Parameters<typeof planAccountStop>[0]['metadata']['error']>
/**
 * `body` becomes the JSON of a provider's error response. `error` is spread last, so a case can
 * replace that text with something that isn't JSON, such as `<html>`.
 */
const failed = (provider: string, error: Partial<Failure>, body?: object) => ({
  id: 'm1',
  role: 'assistant',
  metadata: {
    createdAt: NOW,
    aiGatewayModel: { uri: 'x', params: { provider } },
    error: { kind: 'api-call' as const, message: '', ...(body && { responseBody: JSON.stringify({ error: body }) }), ...error },
  },
})
const LIMIT = { classification: 'usage-limit' }
/**
 * `resets_at` counts in seconds since the epoch, while `getTime` gives milliseconds.
 */
const SECONDS = NOW.getTime() / 1000

// The last column is the number of seconds from `NOW` to the reset, undefined for a limit without
// a known reset, or a word for the other cases. The first case has both fields, and the clock time
// wins: 60, not 5. The second counts its 5 seconds from the message's `createdAt`, which is `NOW`.
test.for([
  ['its reset by the clock', failed('chatgpt-account', LIMIT, { resets_at: SECONDS + 60, resets_in_seconds: 5 }), 60],
  ['its reset from when it was asked', failed('claude-account', LIMIT, { resets_in_seconds: 5 }), 5],
  ['no reset', failed('grok-account', { ...LIMIT, responseBody: '<html>' }), undefined],
  ['a plan that can’t be used', failed('chatgpt-account', { classification: 'auth' }, { type: 'usage_not_included' }), 'not-eligible'],
  ['Grok without a plan', failed('grok-account', { classification: 'auth', statusCode: 429 }), 'not-eligible'],
  ['no stop: ChatGPT refused otherwise', failed('chatgpt-account', { classification: 'auth', statusCode: 429 }), 'none'],
  ['no stop: a key', failed('openai', LIMIT), 'none'],
] as const)('a turn that the person’s own account ended says so: %s', ([, message, expected]) => {
  const stop = planAccountStop(message)
  const told = stop?.kind === 'usage-limit' ? stop.resetsAt && stop.resetsAt.getTime() / 1000 - SECONDS : (stop?.kind ?? 'none')
  expect(told).toBe(expected)
})

test('the explanation of a stop stays true, for now above the reply box, and for then in the transcript', () => {
  const message = failed('claude-account', LIMIT, { resets_at: at(4, 9).getTime() / 1000 })
  const stop = lastPlanAccountStop({ isAgentRunning: false, messages: [message] })!
  expect(plain(planAccountNoteText(stop, NOW))).toBe('Your Claude plan is out of usage until tomorrow at 9:05 AM.')
  // An hour after the reset, the same stop is told as over.
  expect(planAccountNoteText(stop, at(4, 10))).toBe('Your Claude usage limit has reset.')
  expect(plain(planAccountStopLine(stop, NOW))).toBe('I had to stop here. Your Claude plan is out of usage until tomorrow at 9:05 AM.')
  // A stop is no longer reported while the agent runs, or once a message from the person follows
  // it.
  expect(lastPlanAccountStop({ isAgentRunning: true, messages: [message] })).toBe(undefined)
  expect(lastPlanAccountStop({ isAgentRunning: false, messages: [message, { ...message, role: 'user' }] })).toBe(undefined)
})
