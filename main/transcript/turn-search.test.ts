/*
 * Checks which turns a search finds, and whether each match counts as shown or as folded away.
 * Turns are made with a session fixture whose message list grows with each call, so the same list
 * can be searched again after another message.
 */
import { expect, test } from 'vitest'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { searchTurns } from './turn-search.ts'

test('a search finds the turns that contain the text, whether they show it or not', async () => {
  const { agent, messages, sessionId, user } = createSession()
  const first = user('Where is the Coach?')
  agent([call('bash', { command: 'ls', explanation: 'Look for the hostel' }), text('On its way.')])
  user('And then?')
  agent('Home.')
  const last = user('coach, coach')
  const search = (query: string) => searchTurns(messages, { query, sessionId })
  // Case is ignored, and both words in the last question count.
  expect(await search('coach')).toEqual([
    { id: first.id, shown: 1, folded: 0 },
    { id: last.id, shown: 2, folded: 0 },
  ])
  expect(await search('hostel')).toEqual([{ id: first.id, shown: 0, folded: 1 }])
  expect(await search('')).toEqual([])
})

test('a search finds text folded like in the window, even above a question that was skipped', async () => {
  const { agent, messages, sessionId, user } = createSession()
  const first = user('Plan it')
  agent([
    call('bash', { command: 'ls', explanation: 'Look for the hostel' }),
    call('choose', {}, { output: { asked: true } }),
    text('Which?'),
  ])
  expect(await searchTurns(messages, { query: 'hostel', sessionId })).toEqual([{ id: first.id, shown: 1, folded: 0 }])
  // The next question changes how the turn before it is folded, so texts cached by the search
  // above must not be used again.
  user('Never mind')
  expect(await searchTurns(messages, { query: 'hostel', sessionId })).toEqual([{ id: first.id, shown: 0, folded: 1 }])
})
