/*
 * Checks that rows found later for the same words go below the selected row and the few that stay
 * with it. Strings such as `CaPb` stand for lists of rows, one letter for each label. Each case
 * arranges a first list, may select a row through its `onSelected`, and gives a second list to the
 * same order object, which remembers both.
 */
import { expect, test } from 'vitest'
import { isItem, type CommandMenuRow } from './menu-row.ts'
import { createRowOrder } from './row-order.ts'

/** Capitals are headings. */
const rowsOf = (names: string): CommandMenuRow[] =>
  Array.from(names, (name) =>
    name === name.toUpperCase()
      ? { type: 'heading', id: `heading:${name}`, label: name }
      : { type: 'item', id: name, label: name, icon: null, run() {} },
  )

test.each([
  { when: 'nothing is selected', first: 'Cab', selected: '', later: 'FxCab', shown: 'FxCab' },
  { when: 'the first row is selected', first: 'Cab', selected: 'a', later: 'CabFx', shown: 'CabFx' },
  { when: 'a short group is selected', first: 'PabSc', selected: 'a', later: 'FxyPabSc', shown: 'PabFxySc' },
  { when: 'a long group is selected', first: 'Mabcdefgh', selected: 'b', later: 'FxMabcdefgh', shown: 'MabcdefFxMgh' },
  { when: 'a row of the same group is selected', first: 'Fb', selected: 'b', later: 'Fab', shown: 'Fba' },
  { when: 'a row above is gone', first: 'CaPb', selected: 'b', later: 'FxPb', shown: 'PbFx' },
])('what is found later stays below the selected row: $when', ({ first, later, selected, shown }) => {
  const order = createRowOrder()
  const row = order.arrange('words', rowsOf(first)).find(({ id }) => id === selected)
  if (row && isItem(row)) row.onSelected?.()
  const labels = (rows: readonly CommandMenuRow[]) => rows.map(({ label }) => label).join('')
  const rows = order.arrange('words', rowsOf(later))
  expect(labels(rows)).toBe(shown)
  // In the long group, `g` is beyond the four rows kept below `b`, so `M` is shown again after
  // `Fx`. That second heading needs its own id, `heading:M:9`.
  expect(new Set(rows.map(({ id }) => id)).size).toBe(rows.length)
  // Other words are another search.
  expect(labels(order.arrange('others', rowsOf(later)))).toBe(later)
})
