import { expect, test } from 'vitest'
import type { PageReading, ReadPage } from '../services.ts'
import { BrowserFollowUp } from './browser-follow-up.ts'
import { liveRegionText, withinSaidBudget } from './live-regions.ts'

/** A call after its browser commands have run. Commands after `!` failed. An object next to a command is how the page looked before it. */
function afterCommands(
  commands: readonly (string | [string, before: object])[],
  page: PageReading = { snapshot: 'unchanged (revision 2)' },
) {
  const asked: Omit<Parameters<ReadPage>[0], 'signal'>[] = []
  const followUp = new BrowserFollowUp()
  for (const [index, one] of commands.entries()) {
    const [command, before] = Array.isArray(one) ? one : [one]
    const read: ReadPage = async ({ messages, snapshot }) => {
      asked.push({ snapshot, ...(messages && { messages }) })
      return page
    }
    const args = command.replace('!', '').split(' ')
    followUp.note({ args, before, exitCode: command.startsWith('!') ? 1 : 0, read, startedAt: 100 * (index + 1) })
  }
  return { asked, followUp, take: () => followUp.take(new AbortController().signal) }
}
const document = { loadedAt: 50, texts: ['3 items'] }

test('a call ends with the page once, as its last change left it', async () => {
  const { asked, take } = afterCommands([
    ['click @e1', document],
    'click @e2',
    'snapshot -i',
    ['click @e3', document],
    'get url',
    '!click @e4',
  ])
  expect([await take(), await take()]).toEqual([{ after: 'click', kind: 'unchanged', text: '' }, undefined])
  // All messages since the first click are still unread.
  expect(asked).toEqual([{ snapshot: true, messages: { before: document, settleMs: 500, since: 100 } }])
})

test.each([
  [['click @e1', 'get text body']],
  [['open a.example', 'snapshot -i']],
  [['get title', 'tab list', 'fill @e1 a']],
  [['click @e1', 'snapshot']],
  [['!click @e1']],
])('%j leaves nothing to read, so no page is asked', async (commands) => {
  const { asked, take } = afterCommands(commands)
  expect([await take(), asked]).toEqual([undefined, []])
})

test('a page’s messages are reported even if its controls were already read', async () => {
  const page = { said: 'Wrong password', snapshot: '' }
  const { asked, take } = afterCommands(['click @e1', 'snapshot -i'], page)
  expect(await take()).toEqual({ after: 'click', kind: 'messages', said: 'Wrong password', text: '' })
  expect(asked).toMatchObject([{ snapshot: false }])
  expect(await afterCommands(['click @e1', 'snapshot -i']).take()).toBeUndefined()
  // The page may have no controls, or may not be readable.
  expect(await afterCommands(['click @e1'], page).take()).toEqual({ after: 'click', kind: 'messages', said: 'Wrong password', text: '' })
})

test('announcements start over in another document', async () => {
  const next = { loadedAt: 150, texts: [] }
  const { asked, take } = afterCommands([
    ['click @e1', document],
    ['click @e2', next],
  ])
  await take()
  expect(asked[0].messages).toMatchObject({ before: next, since: 200 })
})

test('a call shows folded snapshots, and failures that were not printed', () => {
  const { followUp } = afterCommands([])
  const row = (index: number) => `  - option "Number ${index}" [ref=e${index + 2}]`
  const snapshot = ['- combobox "N" [expanded=false, ref=e1]: Number 0', ...Array.from({ length: 9 }, (_, index) => row(index))].join('\n')
  followUp.noteOwnSnapshot(['snapshot', '-i'], `${snapshot}\n`)
  followUp.noteFailure(['--json', 'fill', '@e4', 'a secret'], 'Unknown ref: e4')
  followUp.noteFailure(['click', '@e5'], 'Seen')
  followUp.noteFailure(['click', '@e6'], '')
  const output = followUp.foldOwnSnapshots(`$&\n${snapshot}\nSeen`)
  expect(output).toMatch(/^\$&\n- combobox .*\n {2}- 9 options, .*\nSeen\n\[`agent-browser fill @e4 …` failed: Unknown ref: e4\]\n$/)
})

test('a call does not report questions that it has answered', () => {
  const followUp = new BrowserFollowUp()
  const note = (args: string, asks?: string) =>
    followUp.note({ args: args.split(' '), ...(asks && { asks }), exitCode: 0, read: async () => undefined, startedAt: 0 })
  note('dialog accept')
  note('click @e1', '⚠ One?\n')
  note('dialog accept')
  note('click @e2', '⚠ Two?\n')
  expect(followUp.foldOwnSnapshots('Done\n⚠ One?\n⚠ Two?\n')).toBe('Done\n⚠ Two?\n')
})

test.each([
  ['new texts of the same document', { loadedAt: 50, texts: ['3 items', '3 items', 'Saved'] }, document, { said: '3 items\nSaved' }],
  ['a document that loaded meanwhile', { loadedAt: 150, texts: ['Wrong password'] }, document, { said: 'Wrong password' }],
  ['another one that was there', { loadedAt: 60, texts: ['Offline'] }, document, { showing: 'Offline' }],
  ['no earlier reading', { loadedAt: 60, texts: ['Offline'] }, undefined, { showing: 'Offline' }],
  ['nothing new', document, document, {}],
  ['no answer', 'failed', document, {}],
])('announcements: %s', (_, now, before, told) => {
  expect(liveRegionText(JSON.stringify(now), { before, since: 100 })).toEqual(told)
})

test('long announcements are shortened, and the others counted', () => {
  expect(withinSaidBudget(['a'.repeat(50), 'b'.repeat(100), 'c', 'd'], 120)).toEqual(['a'.repeat(50), `${'b'.repeat(68)}…`, 'and 2 more'])
  expect(withinSaidBudget(['a', 'b'], 120)).toEqual(['a', 'b'])
})
