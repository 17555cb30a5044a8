import { expect, test, vi } from 'vitest'
import { appMentionToken } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { dictatedToken } from '@tesselwick/shared/prompt-text/dictated.ts'
import { skillMentionToken } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { call, createSession, text } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { provideAppFilesBase } from '../../../../../shared/app-files.ts'
import { htmlOfParts } from './printed-parts.ts'
import { formsOfParts, selectedParts, textOfParts } from './selected-turns.ts'

vi.stubGlobal('scheduler', { yield: async () => {} })

const { agent, sessionId, transcript, user } = createSession()
for (const place of ['First', 'Second', 'Third', 'Last']) {
  user(`${place} question`)
  const look = call('read_file', { path: 'Scores.txt' })
  agent([look, text(`${place} look`), look, text(`**${place}** answer`)])
}
const turns = turnsOf(transcript(), { isRunning: false, sessionId })
const [first, second, , last] = turns.map(({ id }) => id)
const words = (place: string) => `${place} question\n\n${place} answer`
const NOTHING = { text: '' }

test.each([
  ['all of it', { head: NOTHING, tail: NOTHING }, ['First', 'Second', 'Third', 'Last'].map(words)],
  [
    'from one word to another',
    { after: first, before: last, head: { text: 'answer' }, tail: { text: 'Last' } },
    ['answer', words('Second'), words('Third'), 'Last'],
  ],
  ['from a word to the end', { after: second, head: { text: 'answer' }, tail: NOTHING }, ['answer', words('Third'), words('Last')]],
])('a selection is copied in order: %s', async (_, selected, wanted) => {
  const parts = selectedParts(selected, turns, () => false)
  expect(textOfParts(parts)).toBe(wanted.join('\n\n'))
  expect((await formsOfParts(parts)).text).toBe(wanted.join('\n\n'))
})

test('mentions and dictated text are copied as readable text, not in the composer’s format', () => {
  const session = createSession()
  session.user(`${skillMentionToken('release')} with ${appMentionToken('Notes', 'notes')} ${dictatedToken('A & B')}`)
  const all = turnsOf(session.transcript(), { isRunning: false, sessionId: session.sessionId })
  expect(textOfParts(selectedParts({ head: NOTHING, tail: NOTHING }, all, () => false))).toBe('/release with Notes A & B')
})

test('what is copied of a chat has the format of its replies and the lines of its messages', async () => {
  const session = createSession()
  session.user('See <b>:\n  two')
  session.agent([text('**Yes**\nAnna')])
  const all = turnsOf(session.transcript(), { isRunning: false, sessionId: session.sessionId })
  const { html } = await formsOfParts(selectedParts({ head: NOTHING, tail: NOTHING }, all, () => false))
  expect(html).toBe('<p>See &#60;b&#62;:<br>\u00A0 two</p>\n<p><strong>Yes</strong><br>\nAnna</p>')
})

test('a printed chat has its pictures, and sets the person’s messages apart', async () => {
  provideAppFilesBase('https://files.test')
  const session = createSession()
  session.user('A poster')
  session.agent([text('Here: ![Poster](out/a%20b.png) ![](https://other.test/a.png)')])
  const all = turnsOf(session.transcript(), { isRunning: false, sessionId: session.sessionId })
  const parts = selectedParts({ head: NOTHING, tail: NOTHING }, all, () => false)
  const html = await htmlOfParts(parts, async (paths) => Object.fromEntries(paths.map((path) => [path, `/chat/${path}`])))
  expect(html).toMatch(/^<blockquote><p>A poster<\/p><\/blockquote>\n<p>Here: <img src="[^"]+\/chat\/out\/a%20b\.png" alt="Poster"> <\/p>$/)
})

test('work between two steps is copied if its fold is open', () => {
  const selected = { after: first, before: last, head: NOTHING, tail: NOTHING }
  expect(textOfParts(selectedParts(selected, turns, (id) => id === second))).toBe(
    ['Second question', 'Second look', 'Second answer', words('Third')].join('\n\n'),
  )
})
