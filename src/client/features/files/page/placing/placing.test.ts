/*
 * Tests the small pieces of logic behind placing files: the answers to name clashes, the message
 * afterwards, the recognition of a protection error, and the folder named for a paste. The last
 * test covers the limit on stored folder layouts. All of them run without a page, on plain values
 * and a clock set by hand.
 */
import { ORPCError } from '@orpc/client'
import { expect, test } from 'vitest'
import { createPasteTarget, NAMED_FOR_MS } from '../../actions/paste-target.ts'
import { KEPT_LOOKS, withLook, type FolderLooks } from '../looks.ts'
import { answerClashes, type Clash, type ClashAnswer } from './answer-clashes.ts'
import { placedMessage } from './placed-message.ts'
import { protectionOf } from './protection.ts'

/**
 * The path doubles as the name, so the expected answers can be read by letter.
 */
const clash = (path: string, replaceable = true): Clash => ({
  kind: 'file',
  name: path,
  path,
  replaceable,
  with: { by: 'entry', identity: null, kind: 'file' },
})

test('an answer for all only leaves out what cannot be replaced', () => {
  const asked = { answers: {}, at: 0, clashes: [clash('a'), clash('b'), clash('c', false), clash('d')] }
  const after = (answer: ClashAnswer, toAll: boolean, from: typeof asked = asked) => answerClashes(from, answer, toAll)
  expect(after('skip', false)).toEqual({ answers: { a: 'skip' }, at: 1 })
  // 4 is the number of clashes, which means that no question is left.
  expect(after('keep-both', true).at).toBe(4)
  const replaced = after('replace', true)
  // “c” can't be replaced, so it stays without an answer and is the next question, at index 2. “d”
  // after it is already answered.
  expect(replaced).toEqual({ answers: { a: 'replace', b: 'replace', d: 'replace' }, at: 2 })
  // Continues from that state. After “c”, the search for an open question passes over “d” and ends
  // at 4.
  expect(after('skip', false, { ...asked, ...replaced })).toEqual({ answers: { ...replaced.answers, c: 'skip' }, at: 4 })
})

test('says what was placed, and where the replaced files are', () => {
  // Each string describes one file: “m” for moved, otherwise copied, with “!” at the end if it
  // replaced something. The index becomes the file name, so the first is always “0.txt”.
  const placed = (...all: string[]) =>
    all.map((one, index) => ({
      how: one.startsWith('m') ? ('moved' as const) : ('copied' as const),
      path: `/t/${index}.txt`,
      replaced: one.endsWith('!'),
    }))
  const cases: [string[], number, string | null][] = [
    [[], 0, null],
    [[], 1, 'You skipped it, so nothing changed.'],
    [[], 2, 'You skipped them, so nothing changed.'],
    [['c'], 0, 'Copied “0.txt” into “Tour”'],
    [['c!'], 0, 'Copied “0.txt” into “Tour”. The one it replaced is in the Trash.'],
    [['m', 'm!'], 0, 'Moved 2 items into “Tour”. The one they replaced is in the Trash.'],
    [['m!', 'm!'], 3, 'Moved 2 items into “Tour”. The 2 items they replaced are in the Trash.'],
    [['m', 'm', 'c'], 0, 'Moved and copied 3 items into “Tour”'],
  ]
  for (const [how, skipped, message] of cases) expect(placedMessage('Tour', placed(...how), skipped)).toBe(message)
})

test('recognises the ransomware protection only by its complete answer', () => {
  const blocked = (data: unknown, code = 'WINDOWS_PROTECTION') => protectionOf(new ORPCError(code, { data }))
  // One entry that isn't a string is dropped, and the rest of the answer still counts.
  expect(blocked({ folder: 'C:\\A', programs: ['x.exe', 3] })).toEqual({ folder: 'C:\\A', programs: ['x.exe'] })
  // In order: no programs, no data, another error code, and something that isn't an `ORPCError`.
  expect([blocked({ folder: 'C:\\A' }), blocked(null), blocked({ folder: 'C:\\A', programs: [] }, 'UNKNOWN'), protectionOf('no')]).toEqual(
    Array.from({ length: 4 }, () => undefined),
  )
})

test('a folder chosen in a menu applies to one paste, and not for long', () => {
  let now = 0
  const target = createPasteTarget({ now: () => now })
  target.name('Tour/')
  // The first `take` uses up the name, so the second finds nothing.
  expect([target.take(), target.take()]).toEqual(['Tour/', null])
  target.name('Tour/')
  // The name has already expired when exactly this much time has passed.
  now = NAMED_FOR_MS
  expect(target.take()).toBeNull()
})

test('the layouts of recently used folders are stored', () => {
  const look = { sort: { direction: 'asc', key: 'size' } } as const
  let looks: FolderLooks = {}
  // Fills the record up to its limit. The slash matters, because objects put keys such as “0” in
  // numeric order, ahead of the others, and the oldest would no longer be first.
  for (let folder = 0; folder < KEPT_LOOKS; folder++) looks = withLook(looks, `/${folder}`, look)
  // Changing “/0” again moves it to the end, which leaves “/1” as the oldest. Adding “/new” then
  // pushes out “/1”.
  looks = withLook(withLook(looks, '/0', look), '/new', look)
  expect([Object.keys(looks).length, '/0' in looks, '/1' in looks, '/new' in looks]).toEqual([KEPT_LOOKS, true, false, true])
})
