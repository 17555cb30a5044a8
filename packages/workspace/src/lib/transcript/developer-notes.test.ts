/*
 * Checks which transcript row each note is placed beside, and which notes are left out. Every test
 * builds a session with the fixture and passes it to `read`, which derives the turns from the
 * drawn messages but hands `developerNotes` the stored ones. The two are matched by message and
 * part ids, so the expectations compare ids taken from the fixture's return values.
 */
import { expect, test } from 'vitest'
import { developerNotes, mayBeNote } from './developer-notes.ts'
import { drawnMessages } from './drawn-messages.ts'
import { call, createSession, note, text } from './transcript.fixture.ts'
import { turnsOf } from './turns/turns.ts'

/**
 * With `mayBeNote`, every data part counts as a note except the few kinds meant for the app or the
 * person.
 */
const read = ({ messages, sessionId }: ReturnType<typeof createSession>) =>
  developerNotes(messages, { isNote: mayBeNote, sessionId, turns: turnsOf(drawnMessages(messages), { isRunning: false, sessionId }) })

test('notes are next to the message with which they were sent', () => {
  const chat = createSession()
  chat.context([note('dateChange', { date: '2026-05-03' })])
  const asked = chat.user([text('What does the tour cost?'), note('dateChange', { date: '2026-05-04' })])
  const worked = chat.agent([
    note('requestNote', { kind: 'budget', text: '<context-budget/>' }),
    call('read_file', { activity: 'Read the offers' }),
    note('toolResultsCleared', { results: 3, through: asked.id }),
  ])
  const said = chat.agent([text('It costs **€ 30** each.'), note('maxSteps', { maxStepCount: 9 }), note('ratingCard', {})])
  const failed = chat.agent([note('requestFailure', { message: 'No answer' })], {
    error: { kind: 'unknown', message: 'No answer' } as never,
  })
  // An empty `others` shows that neither the context's date change nor the rating card became a
  // note.
  const [opener, budget, cleared, limit, failure, ...others] = read(chat)
  expect(others).toEqual([])
  expect(opener).toEqual({
    id: asked.parts[1].metadata.id,
    label: 'Date change',
    mark: 'time',
    row: `message:${asked.id}`,
    rowKind: 'bubble',
    rowLabel: 'What does the tour cost?',
    side: 'right',
  })
  // A note takes the row of the next part that has one: the budget gets the call after it, the
  // cleared results get the following reply's text, and the step limit, with no row left in its
  // own message, gets the failed reply's error row.
  const work = worked.parts[1].metadata.id
  const words = said.parts[0].metadata.id
  expect([budget, cleared, limit].map(({ label, mark, row, side }) => [label, mark, row, side])).toEqual([
    ['budget', 'limit', work, 'left'],
    ['Tool results cleared', 'cut', words, 'left'],
    ['Max steps', 'limit', failed.id, 'left'],
  ])
  expect(failure).toMatchObject({ isError: true, mark: 'error', row: failed.id, rowKind: 'error' })
})

test('a note whose row is folded refers to the turn, and one without a row is next to the message', () => {
  const chat = createSession()
  const asked = chat.user('Go')
  chat.agent([call('bash'), note('requestNote', { kind: 'turn', text: 'Once' })])
  chat.agent([call('read_file')])
  chat.agent([text('Done.')])
  const lonely = chat.user([text('And?')])
  // This turn has no rows at all, so the note falls back to the bubble, yet stays on the left
  // because the opener didn't carry it.
  chat.agent([note('requestNote', { kind: 'turn', text: 'Once' })])
  expect(read(chat)).toMatchObject([
    { foldedIn: asked.id, rowKind: 'activity', side: 'left' },
    { row: `message:${lonely.id}`, rowKind: 'bubble', side: 'left' },
  ])
})

test('a long chat has its newest notes, and a task has none of its chat’s', () => {
  const chat = createSession()
  for (let at = 0; at < 300; at++) {
    chat.user([text(`${at}`), note('dateChange', { date: `${at}` }), note('messageGap', { minutes: at })])
    chat.agent('Yes.')
  }
  // The 300 turns hold 600 notes. Collecting starts at the newest turn and stops at 500, after 250
  // turns.
  const notes = read(chat)
  expect(notes).toHaveLength(500)
  expect(notes.at(-1)).toMatchObject({ label: 'Message gap', rowLabel: '299' })
  const task = createSession()
  const own = task.user([text('Find the hostel'), note('dateChange', { date: 'x' })])
  expect(read({ ...task, messages: [...chat.messages, ...task.messages] }).map(({ id }) => id)).toEqual([own.parts[1].metadata.id])
})
