import { expect, test } from 'vitest'
import { cardTitle, elsewhereLine, failedLine, folderPlace } from './ask-words.ts'
import { asksInTurn } from './asks-in-turn.ts'

test.each([
  ['folder', 'macos-asking', 'Your Mac is asking about Music'],
  ['app', 'macos-private', 'Your Mac keeps Music private'],
  ['folder', 'macos-refused', 'Your Mac prevented Tesselwick from accessing Music'],
  ['app', 'macos-refused', 'Your Mac prevented Tesselwick from using Music'],
  ['folder', 'windows-blocked', 'Windows is blocking Tesselwick from changing Music'],
  ['folder', 'open', 'Can Tesselwick use this folder?'],
  ['app', 'open', 'Can Tesselwick use this app?'],
] as const)('the card of a %s that is %s', (kind, status, title) => {
  expect(cardTitle({ kind, status }, 'Music')).toBe(title)
})

test('a card that opens a folder on another computer names that computer', () => {
  expect(cardTitle({ computer: 'Studio', here: false, kind: 'folder', status: 'open' }, 'Music')).toBe(
    'Can Tesselwick use this folder on Studio?',
  )
})

test.each([
  ['Allow it in Windows Security.', 'Allow it in Windows Security.'],
  ["ENOSPC: no space left on device, open '/data/.~permissions.json.7.tmp'", 'Couldn’t save your answer. The disk is full.'],
  ['EIO: i/o error, write', 'Couldn’t save your answer. The disk has a fault.'],
])('an answer that failed with %j', (message, line) => {
  expect(failedLine(message)).toBe(line)
})

test('a card for another computer says what is still needed there', () => {
  const answered = { by: 'the laptop', decision: 'allowed' as const }
  expect([
    elsewhereLine({ computer: 'The desk' }),
    elsewhereLine({ computer: 'The desk', answered: { ...answered, taken: false } }),
    elsewhereLine({ computer: 'The desk', answered: { ...answered, taken: true } }),
  ]).toEqual([
    'You can answer this on The desk.',
    'You answered from the laptop. The desk needs to be on for it to take effect.',
    'You answered from the laptop, and The desk needs you to finish it there.',
  ])
  expect(asksInTurn([{ answerable: false }, { answerable: true }])).toEqual([{ answerable: true }, { answerable: false }])
})

test.each([
  ['/home/ann/Documents/Choir', '/home/ann', 'Choir', 'Documents › Choir'],
  ['/home/anna/Choir', '/home/ann', 'Choir', '/home/anna/Choir'],
  ['/etc', '/home/ann', 'etc', '/etc'],
  ['/home/ann/etc', '/home/ann', 'etc', undefined],
  ['/home/ann', '/home/ann', 'ann', '/home/ann'],
  ['C:\\Users\\Ann\\Music\\', 'C:\\Users\\Ann', 'Music', undefined],
  ['/', '/home/ann', '/', undefined],
])('the folder %s is shown by its name and path', (path, home, name, trail) => {
  expect(folderPlace(path, home)).toEqual({ name, trail })
})
