import { expect, test } from 'vitest'
import { arrangeRows, readDelimited, readJsonLines } from './large-table.ts'
import { parseDelimited } from './parse-delimited.ts'
import { parseJsonLines } from './parse-json-lines.ts'

const ROWS = 30_000
const whole = (stretches: Iterable<{ names: readonly string[]; rows: readonly (readonly (string | null)[])[] }>) => {
  const read = [...stretches]
  const names = read.at(-1)?.names ?? []
  const rows = read
    .flatMap((stretch) => stretch.rows)
    .map((row) => names.map((_, column) => (row[column] === undefined ? '' : row[column])))
  return { count: read.length, names, rows }
}

test('a table read in parts is the same as one read at once', () => {
  const lines = Array.from(
    { length: ROWS },
    (_, row) => `${row};"a;\r\n""${row}""";${row % 7 ? '' : 'x'.repeat(row % 300)}${row === 20_000 ? ';more' : ''}`,
  )
  const text = `id;words;rest\r\n${lines.join('\r\n')}\r\n`
  const { columns, rows } = parseDelimited('a.csv', text)
  const read = whole(readDelimited('a.csv', text))
  expect(read.count).toBeGreaterThan(1)
  expect(read.names).toEqual(columns.map(({ name }) => name))
  expect(read.rows).toEqual(rows)
  // A quote that is never closed includes everything after it.
  const open = `a,b\n1,"${'x\n'.repeat(100_000)}`
  expect(whole(readDelimited('a.csv', open)).rows).toEqual(parseDelimited('a.csv', open).rows)
})

test('the first rows of a very long list come at once, also if it has only one column', () => {
  const text = `name\n${'"Doe, Ann"\n'.repeat(3_000_000)}`
  const begun = performance.now()
  const [first] = readDelimited('a.csv', text)
  expect(first.names).toEqual(['name'])
  expect(first.rows[0]).toEqual(['Doe, Ann'])
  expect(performance.now() - begun).toBeLessThan(300)
})

test('lines of JSON read in parts are the same as those read at once', () => {
  const text = Array.from({ length: ROWS }, (_, row) => JSON.stringify({ id: row, ...(row > 20_000 && { late: null }) })).join('\n')
  const { columns, rows } = parseJsonLines(text)
  const read = whole(readJsonLines(text))
  expect(read.names).toEqual(columns.map(({ name }) => name))
  expect(read.rows).toEqual(rows)
})

test('rows are sorted with blank cells last, and filtered', () => {
  const rows = ['b', '', '10', '9', null, 'B', '9'].map((value) => [value, 'Same'])
  const sorted = (isDescending: boolean) => arrangeRows(rows, { sort: { column: 0, isDescending }, words: '' })
  expect(sorted(false)).toEqual([3, 6, 2, 0, 5, 1, 4])
  expect(sorted(true)).toEqual([5, 0, 2, 3, 6, 1, 4])
  expect(arrangeRows(rows, { words: 'b' })).toEqual([0, 5])
})
