/*
 * Pins down how two readings of a value are compared: which paths get reported, when a date counts
 * as kept, and how much is stored. The functions under test append to a list that the caller owns,
 * so each case starts with an empty one.
 */
import { expect, test } from 'vitest'
import { addDifferences, datesKept, MOST_DIFFERENCES, type Difference } from './differences.ts'

const moment = new Date('2026-01-05T09:00:00Z')
const bytes = (...values: number[]) => new Uint8Array(values)

// Paths are in order: `[1, 2]` against `[1]` gives the length first, then the item. Two invalid
// dates differ because their time is NaN.
test.each<[unknown, unknown, string[]]>([
  [{ a: 1, b: undefined }, { a: 1 }, []],
  [{ a: 1 }, { a: 2, c: 3 }, ['.a', '.c']],
  [[], [], []],
  [[1, 2], [1], ['.length', '[1]']],
  [moment, moment.toISOString(), []],
  [moment, new Date(0), ['']],
  [moment, 'soon', ['']],
  [new Date('soon'), new Date('soon'), ['']],
  [new Map([['a', 1]]), new Map([['a', 1]]), []],
  [new Map([['a', 1]]), { a: 1 }, ['.<Map>', '.a']],
  [new Set([1]), [1], ['']],
  [bytes(1, 2), bytes(1, 2), []],
  [bytes(1, 2), bytes(1, 3), ['.<Uint8Array>']],
  ['1', 1, ['']],
])('%j and %j differ at %j', (old, now, paths) => {
  const differences: Difference[] = []
  addDifferences(differences, 'x', old, now)
  expect(differences.map(({ path }) => path)).toEqual(paths.map((path) => `x${path}`))
})

test('a date that has become text is reported, wherever it is', () => {
  const differences: Difference[] = []
  datesKept(differences, 'x', { a: [moment, moment], b: moment }, { a: [moment, moment.toISOString()], b: moment })
  // The old date is shown as bare ISO text, but the new string as JSON, hence with quotes.
  expect(differences).toEqual([{ path: 'x.a[1] <date became', old: moment.toISOString(), new: JSON.stringify(moment) }])
})

test('a list of differences is limited, and so is each value in it', () => {
  const differences: Difference[] = []
  addDifferences(
    differences,
    'x',
    Array.from({ length: 99 }, () => 'a'.repeat(999)),
    Array.from({ length: 99 }, () => 'b'),
  )
  expect(differences).toHaveLength(MOST_DIFFERENCES)
  // The opening quote counts towards the 200 characters, which leaves 199 letters before the
  // ellipsis.
  expect(differences[0].old).toMatch(/^"a{199}…$/)
})
