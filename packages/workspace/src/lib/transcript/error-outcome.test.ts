/*
 * Checks how a failed reply is shown, given what followed it, and what a turn says about who
 * stopped it. The table calls `errorOutcomeOf` directly with a failed reply and its successor,
 * while the later tests go through `turnsOf`, where the same failures end up as rows, a phase or a
 * stop. Adding a reply and reading the transcript again shows how an outcome changes as the turn
 * continues.
 */
import { expect, test } from 'vitest'
import { DATA_PART_SAMPLES } from '../session-message/data-parts/samples.fixture.ts'
import type { MessageError } from '../session-message/message.ts'
import { STOPPED_CALL_TEXTS } from '../session-message/stopped-call.ts'
import { errorOutcomeOf, stoppedBy } from './error-outcome.ts'
import { call, createSession, note, text } from './transcript.fixture.ts'
import { turnsOf } from './turns/turns.ts'

const error = (kind: MessageError['kind'], more: Partial<MessageError> = {}): MessageError => ({ kind, message: '', ...more })
const limit = error('api-call', { classification: 'rate-limit' })
const refused = error('api-call', { classification: 'auth' })
/**
 * Only the response body marks this failure. Without a classification it can't count as a passing
 * limit or as a repeated error, so it reaches the check for `concurrency-limit`.
 */
const full = error('api-call', { responseBody: '{"error":{"code":"concurrency-limit"}}' })

/** `after` are the replies after the failed one: an error, text, or an empty attempt. */
test.each<[string, MessageError, after: (MessageError | string)[], string, string]>([
  ['a stop', error('aborted', { reason: 'person' }), [], 'Stopped by you', 'none'],
  ['a time-out', error('aborted', { reason: 'timeout' }), [], 'Timed out', 'card'],
  ['a time-out that was made good', error('aborted', { reason: 'timeout' }), ['x'], 'Timed out', 'none'],
  ['a stop of another build', error('aborted', { reason: 'constructor' }), [], 'Stopped', 'none'],
  ['a limit', limit, [], 'Error: rate limit', 'card'],
  ['a limit, trying again', limit, [''], 'Retried: rate limit', 'online-retry'],
  ['a limit, tried again', limit, ['x'], 'Retried: rate limit', 'none'],
  ['a refusal said twice', refused, [refused], 'Repeated: auth', 'none'],
  ['a slip of the model', error('no-such-tool'), [], 'Error: no such tool', 'card'],
  ['a slip that the agent made good', error('no-such-tool'), ['x'], 'Made good: no such tool', 'none'],
  ['a slip that it is making good', error('invalid-tool-input'), [''], 'Made good: invalid tool input', 'none'],
  [
    'a chat that was shortened for the model',
    error('api-call', { classification: 'context-overflow' }),
    ['x'],
    'Made good: context overflow',
    'none',
  ],
  ['a failure of any kind that the agent got past', error('unknown'), ['x'], 'Went on after: unknown', 'none'],
  ['no capacity', full, [], 'Waited for capacity', 'card'],
  ['no capacity for a while', full, ['x'], 'Waited for capacity', 'nothing'],
  ['a page in place of JSON', error('api-call', { responseBody: '<html>' }), [], 'Error: api call', 'card'],
  ['JSON of another form', error('api-call', { responseBody: '{"error":"concurrency-limit"}' }), [], 'Error: api call', 'card'],
])('%s', (_, failure, after, cause, draws) => {
  const { agent, transcript } = createSession()
  agent([], { error: failure })
  // A non-empty string becomes a reply with text, an empty one a reply with neither parts nor
  // error, and an error a reply that failed too. The empty reply is what makes a rate limit draw
  // `online-retry`: it is the newest message and has nothing in it yet.
  for (const next of after) agent(typeof next === 'string' && next ? [text(next)] : [], typeof next === 'string' ? {} : { error: next })
  // With an empty `after`, `next` is undefined, which means that the failure ended the turn.
  const [message, next] = transcript()
  // The newest id matters for missing capacity: the failed reply draws `card` while it is the
  // newest message and `nothing` once `x` follows.
  expect(errorOutcomeOf(message, { isLive: false, lastMessageId: transcript().at(-1)?.id, next })).toEqual({ cause, draws })
})

test('a turn says who stopped it, but not if the app or a newer message interrupted it', () => {
  const said = (reason: string, joinedMidTurn = false) => {
    const { agent, transcript, user } = createSession()
    user('Go')
    agent([text('I beg')], { error: error('aborted', { reason }) })
    // This message opens a second turn, so `said` then returns two entries instead of one.
    if (joinedMidTurn) user('And now?', { joinedMidTurn })
    return turnsOf(transcript(), { isRunning: false }).map(stoppedBy)
  }
  // The reason `app` gives undefined although it has a text of its own, because `stoppedBy` only
  // names stops by `person` or `agent`.
  expect([said('person'), said('agent'), said('app')]).toEqual([['Stopped by you'], ['Stopped by the chat'], [undefined]])
  // The newer message was stopped as well, and the newest one says so.
  expect([said('person', true), said('message', true)]).toEqual([
    [undefined, 'Stopped by you'],
    [undefined, undefined],
  ])
  const { agent, transcript, user } = createSession()
  user('Go')
  // This reply has no error of its own. The stop is known only from the text of the failed call.
  agent([call('bash', {}, { state: 'output-error', errorText: STOPPED_CALL_TEXTS.person })], { finishReason: 'tool-calls' })
  expect(stoppedBy(turnsOf(transcript(), { isRunning: false })[0])).toBe('Stopped by you')
  // A further reply in the same turn shows that the agent went on, so the earlier stopped call no
  // longer counts as the turn's end.
  agent([text('I went on')])
  expect(stoppedBy(turnsOf(transcript(), { isRunning: false })[0])).toBeUndefined()
})

test('a call that had to wait for the person’s answer is shown as not done, and its turn as finished', () => {
  const { agent, transcript, user } = createSession()
  user('Go')
  // `stopOfReply` passes over `question`, so waiting for an answer doesn't count as a stop of the
  // turn.
  agent([call('bash', { activity: 'Deleting' }, { state: 'output-error', errorText: STOPPED_CALL_TEXTS.question })])
  expect(turnsOf(transcript(), { isRunning: false })[0]).toMatchObject({ phase: 'done', rows: [{ title: 'Not done: Deleting' }] })
})

test('a failure that the agent recovered from is not shown, even if a task’s news came in between', () => {
  const { agent, transcript, user } = createSession()
  user('Go')
  agent([], { error: error('unknown') })
  // Unlike a message with text, this news stays within the turn and becomes a `note` row there.
  user([note('taskEvent', DATA_PART_SAMPLES.taskEvent)], { joinedMidTurn: true })
  // A function, because the rows must be built anew after each added message.
  const rows = () => turnsOf(transcript(), { isRunning: false })[0].rows.map(({ kind }) => kind)
  expect(rows()).toEqual(['error', 'note'])
  // This reply becomes the failed one's successor despite the note in between, so the outcome
  // turns from `card` to `none` and the error row disappears.
  agent('Ready.')
  expect(rows()).toEqual(['note', 'text'])
})
