import { expect, test } from 'vitest'
import { mergeLines } from './merge-lines.ts'

test.each([
  ['different lines', 'A\nB\nC\n', 'A 1\nB\nC\n', 'A\nB\nC 2\n', 'A 1\nB\nC 2\n'],
  ['a new line at the end and a changed one', 'A\n', 'A 1\n', 'A\nNew\n', 'A 1\nNew\n'],
  ['a new paragraph beside a changed one', 'A\n\nB\n', 'A 1\n\nB\n', 'A\n\nNew\n\nB\n', 'A 1\n\nNew\n\nB\n'],
  ['a moved line and a changed one', 'A\nB\nC\nD\n', 'C\nA\nB\nD\n', 'A\nB\nC\nD 2\n', 'C\nA\nB\nD 2\n'],
  ['the same change', 'A\nB\n', 'A 1\nB\n', 'A 1\nB\nC\n', 'A 1\nB\nC\n'],
  ['changes within one line', 'Soup 4, tea 1\nEnd\n', 'Soup 5, tea 1\nEnd\n', 'Soup 4, tea 2\nEnd\n', undefined],
  ['a moved line that the other has changed', 'A\nB\nC\nD\n', 'C\nA\nB\nD\n', 'A\nB\nC 1\nD\n', undefined],
  ['a removed line that the other has changed', 'A\nB\nC\n', 'A\nC\n', 'A\nB 1\nC\n', undefined],
  ['different new lines at one place', 'A\nB\n', 'A\n1\nB\n', 'A\n2\nB\n', undefined],
  ['a new paragraph among others that are all new', 'A\n\nB\n\nC\n', 'A\n\nNew\n\nB\n\nC\n', 'X\n\nY\n\nC\n', undefined],
])('of two writers, %s', (_, base, ours, theirs, merged) => {
  expect(mergeLines({ base, ours, theirs })).toBe(merged)
  expect(mergeLines({ base, ours: theirs, theirs: ours })).toBe(merged)
})

type Row = { name: string; first: number; last: number }
const kinds: Record<string, { between: string; lineOf: (row: Row) => string }> = {
  'a CSV table': { between: '\n', lineOf: ({ first, last, name }) => `${name},${first},${last}` },
  'a Markdown table': { between: '\n', lineOf: ({ first, last, name }) => `| ${name} | ${first} | ${last} |` },
  'a list': { between: '\n', lineOf: ({ first, last, name }) => `- ${name} has ${first} and ${last}` },
  paragraphs: { between: '\n\n', lineOf: ({ first, last, name }) => `${name} came at ${first} and went home again at ${last}, as always.` },
}

test.each(Object.entries(kinds))('nothing in %s is lost, doubled or mixed', (_, { between, lineOf }) => {
  let seed = 7
  const random = (below: number) => ((seed = (seed * 1103515245 + 12345) & 0x7fffffff) % 1009) % below
  const textOf = (rows: readonly Row[]) => `${['Names', ...rows.map(lineOf)].join(between)}\n`
  let merged = 0
  for (let run = 0; run < 3000; run++) {
    const rows = Array.from({ length: 2 + random(12) }, (_each, index) => ({ name: `Child ${index}`, first: random(6), last: random(6) }))
    const found = rows.toSorted(() => random(3) - 1)
    const left = run % 2 ? found.toSorted((a, b) => a.name.localeCompare(b.name)) : found.toSorted((a, b) => a.first - b.first)
    const changed = left[random(left.length)]
    const now = left.map((row) => (row === changed ? { ...row, last: 9 } : row))
    const result = mergeLines({ base: textOf(left), ours: textOf(now), theirs: textOf(found) })
    if (result === undefined) continue
    merged += 1
    expect(result).toBe(textOf(found.map((row) => (row === changed ? { ...row, last: 9 } : row))))
  }
  expect(merged).toBeGreaterThan(0)
})
