import { expect, test } from 'vitest'
import { appMentionToken } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { dictatedToken } from '@tesselwick/shared/prompt-text/dictated.ts'
import { skillMentionToken } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { selectedText } from './selected-turns.ts'

const { agent, sessionId, transcript, user } = createSession()
for (const place of ['First', 'Second', 'Third', 'Last']) {
  user(`${place} question`)
  const look = call('read_file', { path: 'Scores.txt' })
  agent([look, text(`${place} look`), look, text(`**${place}** answer`)])
}
const turns = turnsOf(transcript(), { isRunning: false, sessionId })
const [first, second, , last] = turns.map(({ id }) => id)
const words = (place: string) => `${place} question\n\n**${place}** answer`

test.each([
  ['all of it', { head: '', tail: '' }, ['First', 'Second', 'Third', 'Last'].map(words)],
  [
    'from one word to another',
    { after: first, before: last, head: 'answer', tail: 'Last' },
    ['answer', words('Second'), words('Third'), 'Last'],
  ],
  ['from a word to the end', { after: second, head: 'answer', tail: '' }, ['answer', words('Third'), words('Last')]],
])('a selection is copied in order: %s', (_, selected, wanted) => {
  expect(selectedText(selected, turns, () => false)).toBe(wanted.join('\n\n'))
})

test('mentions and dictated text are copied as readable text, not in the composer’s format', () => {
  const session = createSession()
  session.user(`${skillMentionToken('release')} with ${appMentionToken('Notes', 'notes')} ${dictatedToken('A & B')}`)
  const all = turnsOf(session.transcript(), { isRunning: false, sessionId: session.sessionId })
  expect(selectedText({ head: '', tail: '' }, all, () => false)).toBe('/release with Notes A & B')
})

test('work between two steps is copied if its fold is open', () => {
  const selected = { after: first, before: last, head: '', tail: '' }
  expect(selectedText(selected, turns, (id) => id === second)).toBe(
    ['Second question', 'Second look', '**Second** answer', words('Third')].join('\n\n'),
  )
})
