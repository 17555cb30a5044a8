/*
 * Plays a session step by step and compares the kinds of rows that its turns show before and after
 * a failed question is asked again.
 */
import { expect, test } from 'vitest'
import { ASKED_AGAIN_KIND } from '../../session-message/asked-again.ts'
import { DATA_PART_SAMPLES } from '../../session-message/data-parts/samples.fixture.ts'
import { createSession, note, text } from '../transcript.fixture.ts'
import { turnsOf } from './turns.ts'

test('a question’s failure is shown until the question is answered, whatever news the agent answers before that', () => {
  const { agent, transcript, user } = createSession()
  // A function, because the transcript must be read again after more messages.
  const rows = () => turnsOf(transcript(), { isRunning: false }).map((turn) => turn.rows.map(({ kind }) => kind))
  user('What does it cost?')
  agent([], { error: { kind: 'api-call', message: 'Internal', classification: 'transient' } })
  for (const words of ['The tests ended.', 'The build ended.']) {
    user([note('jobEvent', DATA_PART_SAMPLES.jobEvent)])
    agent(words)
  }
  // One inner list: the job news starts no turn of its own.
  expect(rows()).toEqual([['error', 'text', 'text']])
  agent([note('requestNote', { kind: ASKED_AGAIN_KIND, text: '' }), text('It costs 12.')])
  expect(rows()).toEqual([['text', 'text', 'text']])
})
