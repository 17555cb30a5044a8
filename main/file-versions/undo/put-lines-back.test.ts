/*
 * Runs `putLinesBack` on made-up texts and compares the whole result. The tables give three states
 * in order: what the agent found, what it left and what is there now. They go in as `theirs`,
 * `base` and `ours`, and the last column is the expected mix. The random test at the end has no
 * fixed result and checks instead that no row is lost, doubled or robbed of the person's words.
 */
import { expect, test } from 'vitest'
import { putLinesBack } from './put-lines-back.ts'

/** Each letter is a paragraph, and a number after it is what somebody has made of it. */
const textOf = (paragraphs: string, between = '\n\n') =>
  paragraphs
    .split(' ')
    .map((each) => `${each[0]} one ${each[0]} two ${each[0].repeat(3)} ${each.slice(1)}`.trim())
    .join(between)

// `A12` becomes "A one A two AAA 12". It shares four of five different words with `A1`, so 2 * 4 /
// (5 + 5) = 0.8 and it counts as the same paragraph, corrected. `B1` shares just "one" and "two"
// with `A1`, which gives 0.4, under the 0.5 where `mostAlike` starts.
test.each([
  ['all corrected, and the person wrote in one', 'A B C D', 'A1 B1 C1 D1', 'A1 B12 C1 D1', 'A B12 C D'],
  ['the person added one, too', 'A B C D', 'A1 B1 C1 D1', 'A1 X B12 C1 D1', 'A X B12 C D'],
  ['the agent removed one, too', 'A B C D', 'A1 B1 D', 'A1 B12 D', 'A B12 C D'],
  ['the agent added one, too', 'A B C', 'A1 B1 X C1', 'A1 B12 X C1', 'A B12 C'],
  ['the person wrote in one that the agent added', 'A B C', 'A1 X B C1', 'A1 X2 B C1', 'A X2 B C'],
  ['the person wrote in one that the agent moved', 'A B C D', 'D A B C1', 'D2 A B C1', 'D2 A B C'],
  ['the agent swapped two, and the person wrote in one of them', 'A B C D', 'C1 B A1 D1', 'C12 B A1 D1', 'C12 B A1 D'],
  ['the person removed one', 'A B C', 'A1 B1 C1', 'A1 C1', 'A C'],
  ['the person wrote in all', 'A B', 'A1 B1', 'A12 B12', 'A12 B12'],
])('of paragraphs, %s', (_, found, left, now, wanted) => {
  expect(putLinesBack({ base: textOf(left), ours: textOf(now), theirs: textOf(found) })).toBe(textOf(wanted))
})

// With no blank lines between them, changed lines hold on to each other: `B12` keeps `A1` and
// `C1`, and `C1` then keeps `D1`. In the first row the unchanged `B` and `C` stand between, so
// `D1` still goes back.
test.each([
  ['a list loses no item', 'A B C D', 'A1 B C D1', 'A12 B C D1', 'A12 B C D'],
  ['rows that were changed together stay together', 'A B C D', 'A1 B1 C1 D1', 'A1 B12 C1 D1', 'A1 B12 C1 D1'],
])('of lines, %s', (_, found, left, now, wanted) => {
  const texts = { base: textOf(left, '\n'), ours: textOf(now, '\n'), theirs: textOf(found, '\n') }
  expect(putLinesBack(texts)).toBe(textOf(wanted, '\n'))
})

// "La la one" is equally like all three verses, so it is paired with none and the verses are one
// block. The person wrote in that block, so all of it stays.
test('a verse that is there three times is none of them', () => {
  const [found, left] = [['La la one'], ['La la two', 'La la two', 'La la two']].map((verses) => ['Begin', ...verses, 'End'].join('\n\n'))
  const now = left.replace('Begin', 'Begin now').replace('two\n\nEnd', 'two more\n\nEnd')
  expect(putLinesBack({ base: left, ours: now, theirs: found })).toBe(now)
})

test.each([
  ['\n', 'rows'],
  ['\n\n', 'paragraphs'],
])('nothing is lost or doubled of %s that were sorted and corrected', (between) => {
  let seed = 7
  const random = (below: number) => ((seed = (seed * 1103515245 + 12345) & 0x7fffffff) % 1009) % below
  type Row = { name: string; first: number; last: number }
  const text = (rows: readonly Row[]) => rows.map(({ first, last, name }) => `- ${name} has ${first} and ${last}, as always`).join(between)
  let count = 0
  for (let run = 0; run < 3000; run++) {
    const found = Array.from({ length: 2 + random(9) }, (_each, index) => ({ name: `Child${index}`, first: random(6), last: random(6) }))
    const sorted = run % 3 ? found : found.toSorted(() => random(3) - 1)
    // The numbers found are below 6, so a 7 is sure to be a change by the agent and a 9 one by the
    // person.
    const left = sorted.map((row) => (random(2) ? { ...row, first: 7 } : row))
    const mine = new Set([random(left.length), random(left.length)])
    const now = left.map((row, index) => (mine.has(index) ? { ...row, last: 9 } : row))
    const result = putLinesBack({ base: text(left), ours: text(now), theirs: text(found) })
    if (result !== text(now)) count += 1
    const names = result.split(between).map((line) => line.split(' ')[1])
    expect(names.toSorted()).toEqual(found.map(({ name }) => name).toSorted())
    for (const index of mine) expect(result.split(between)).toContain(text([now[index]]))
  }
  // Without this, a `putLinesBack` that put nothing back would pass, too.
  expect(count).toBeGreaterThan(100)
})
