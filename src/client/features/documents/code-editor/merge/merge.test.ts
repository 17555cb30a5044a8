/*
 * Holds the comparing, rebasing and restoring of texts to their promises. Two tests build
 * thousands of random texts and check a property that must hold for whatever was drawn, while the
 * others compare small cases with results written out by hand. The random texts come from a seeded
 * generator whose state moves on with each draw, so adding or reordering draws changes all the
 * texts after it.
 */
import { ChangeSet, Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { fileText, textForm } from '../../../../../shared/text-merge/text-form.ts'
import { changesLeft, excerptOf, wholeText } from './left-edits.ts'
import { changesBetween, lineChanges } from '../../../../../shared/text-merge/line-diff.ts'
import { rebase } from '../../../../../shared/text-merge/rebase.ts'

/** Returns the same texts every time. */
function createDice(seed: number) {
  let state = seed
  // The product stays below 2^53, so it is exact. A state of 0 would stay 0, so the seed must not
  // be 0.
  const next = () => (state = (state * 48271) % 0x7fffffff) / 0x7fffffff
  // Includes `most`: upTo(2) gives 0, 1 or 2.
  const upTo = (most: number) => Math.floor(next() * (most + 1))
  return { upTo, oneOf: <Thing>(things: readonly Thing[]) => things[upTo(things.length - 1)] }
}
type Dice = ReturnType<typeof createDice>
/**
 * Some entries hold a bare \n or \r. Joined with \r\n, 'x\ny' remains one line, but joined with \n
 * it becomes two.
 */
const LINES = ['', 'a', 'const a = 1', 'const b = 2', 'Grüße 👋🏽 an alle', '}', '  return a', 'x\ny', 'one\rtwo', '\rtwo', '👋', '👍']

const someLines = (dice: Dice, most: number) => Array.from({ length: dice.upTo(most) }, () => dice.oneOf(LINES))
function changed(dice: Dice, text: string, lineBreak: string): string {
  const lines = text.split(lineBreak)
  for (let count = dice.upTo(4); count > 0; count--) {
    // Can be one past the last line. Then splice appends, and the other branch finds no line and
    // changes nothing.
    const at = dice.upTo(lines.length)
    if (dice.upTo(1)) lines.splice(at, dice.upTo(2), ...someLines(dice, 2))
    else if (lines[at]) lines[at] = `${lines[at].slice(0, 4)}${dice.oneOf(['', 'ü', '👍🏽', ' new'])}${lines[at].slice(6)}`
  }
  return lines.join(lineBreak)
}

test.each(['\n', '\r\n'])('the changes between two texts turn the first into the second (%j)', (lineBreak) => {
  const dice = createDice(7)
  for (let round = 0; round < 3000; round++) {
    const first = someLines(dice, 12).join(lineBreak)
    const second = changed(dice, first, lineBreak)
    for (const compare of [changesBetween, lineChanges]) {
      // Text counts a line break as one character, even for \r\n, and apply throws if the changes
      // were made for another length.
      const document = compare(first, second, lineBreak).apply(Text.of(first.split(lineBreak)))
      expect(document.eq(Text.of(second.split(lineBreak)))).toBe(true)
    }
  }
})

test('two writers who start from the same text end with the same one, in either order', () => {
  const dice = createDice(11)
  for (let round = 0; round < 3000; round++) {
    const base = someLines(dice, 12).join('\n')
    const [ours, theirs] = [1, 2].map(() => changesBetween(base, changed(dice, base, '\n'), '\n'))
    const { theirsOnScreen, unsaved } = rebase(theirs, ours)
    const text = Text.of(base.split('\n'))
    // The screen has our edits first and theirs moved over them, the file has theirs first and
    // ours moved over them.
    const [screen, disk] = [theirsOnScreen.apply(ours.apply(text)), unsaved.apply(theirs.apply(text))]
    expect(screen.toString()).toBe(disk.toString())
  }
})

const LENGTH = 10
const edit = (from: number, to: number, insert: string) => ChangeSet.of({ from, to, insert }, LENGTH)
// Each row gives their edit, our edit, the expected overlaps and the merged text. In the second,
// ours makes 0123Y6789, then theirs replaces 23. The ranges only touch, yet count as an overlap.
test.each([
  ['far apart', edit(0, 1, 'X'), edit(5, 6, 'Y'), 0, 'X1234Y6789'],
  ['one ends where the other begins', edit(2, 4, 'X'), edit(4, 6, 'Y'), 1, '01XY6789'],
  ['both at one place: the person’s words come first', edit(3, 3, 'theirs'), edit(3, 3, 'ours'), 1, '012ourstheirs3456789'],
  ['typed into what the other took away', edit(2, 8, ''), edit(5, 5, 'kept'), 1, '01kept89'],
  ['taken away by both', edit(2, 6, ''), edit(4, 8, ''), 1, '0189'],
])('%s', (_, theirs, ours, overlaps, merged) => {
  const result = rebase(theirs, ours)
  expect(result.overlaps).toBe(overlaps)
  expect(result.theirsOnScreen.apply(ours.apply(Text.of(['0123456789']))).toString()).toBe(merged)
})

test('a line in a text with too many differences to compare them one by one', () => {
  const lines = Array.from({ length: 70_000 }, (_, index) => `line ${index}`)
  const changes = changesBetween(lines.join('\n'), lines.toSpliced(35_000, 0, 'new').join('\n'), '\n')
  const ranges: number[][] = []
  changes.iterChangedRanges((...range) => ranges.push(range.slice(0, 4)))
  // The joined lines lack their last break, so 1 is added to reach the next line. 'new' and its
  // break make the 4 characters expected below.
  const at = lines.slice(0, 35_000).join('\n').length + 1
  expect(ranges).toEqual([[at, at, at, at + 4]])
  const all = lineChanges(lines.join('\n'), lines.map((line) => `${line}!`).join('\n'), '\n')
  expect(all.newLength).toBe(all.length + 70_000)
})

test.each([
  ['one\ntwo', false, '\n'],
  ['\uFEFFone\r\ntwo\r\n', true, '\r\n'],
  ['one\r\ntwo\r\nadded by a program\n', false, '\r\n'],
  ['one\rtwo', false, '\n'],
  ['', false, '\n'],
])('%j keeps its format', (text, bom, lineBreak) => {
  const { body, ...form } = textForm(text)
  expect(form).toEqual({ bom, lineBreak })
  expect(fileText({ ...form, body: Text.of(body.split(lineBreak)).sliceString(0, Infinity, lineBreak) })).toBe(text)
})

const BASE = 'one\r\ntwo\r\n'
/**
 * The length is 8 and not 10, because each \r\n of the base is one character in the document.
 */
const left = { hostPath: '/a', baseVersion: 'v1', edits: ChangeSet.of({ from: 3, insert: ' and a half' }, 8).toJSON() as unknown }
// The third text lacks ' and a half' in one piece, so the edits still count as missing. The fourth
// contains it and is closer to the edited base than to the base itself, so nothing is left to
// place.
test.each([
  ['the same text', BASE, 'v1', 'one and a half\ntwo\n'],
  ['a text that was changed since', 'zero\r\none\r\nTWO\r\n', 'v2', 'zero\none and a half\nTWO\n'],
  ['another text that shares a few of its letters', 'A band in a hall', 'v2', 'A band in a hall and a half'],
  ['one that has them after all', 'zero\r\none and a half\r\ntwo\r\n', 'v2', undefined],
])('unsaved edits find their place in %s', (_, now, version, expected) => {
  const doc = Text.of(now.split('\r\n'))
  const changes = changesLeft({ ...left, base: BASE }, doc, { text: now, version })
  expect(changes?.apply(doc).toString()).toBe(expected)
})

test('edits to a text that no longer exists are restored as they were typed', () => {
  const doc = Text.of(['a', 'longer line', 'b'])
  // Without a base, and with v2 differing from v1, only the typed words are usable. Position 3
  // falls in 'longer line', so they go on a new line after it.
  const changes = changesLeft(left, doc, { text: '', version: 'v2' })
  expect(changes?.apply(doc).toString()).toBe('a\nlonger line\n and a half\nb')
  expect(changes && excerptOf(changes)).toBe('and a half')
  expect(wholeText(left)).toBe(' and a half')
  expect(wholeText({ ...left, base: BASE })).toBe('one and a half\r\ntwo\r\n')
})
