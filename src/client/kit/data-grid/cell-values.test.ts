import { expect, test } from 'vitest'
import { compareCells, inferAlignment, numberReader } from './cell-values.ts'

function sorted(values: string[]) {
  const compare = compareCells(numberReader({ index: 0, rows: values.map((value) => [value]) }))
  return values.toSorted((one, other) => compare({ getValue: () => one }, { getValue: () => other }, '0'))
}

test('numbers are sorted by value before other texts, whatever the previous order', () => {
  const order = ['-Infinity', '-1', '2', '0x3', '10', '1e3', '1,200.50', '1a', 'ten']
  for (const start of [order, order.toReversed(), ['10', '1a', '2', '-1', 'ten', '1e3', '0x3', '1,200.50', '-Infinity']])
    expect(sorted(start)).toEqual(order)
})

test('amounts with a decimal comma are sorted by value', () => {
  const order = ['-3', '8', '9,50', '10,20', '100,25', '1.200', '1.200,75', 'offen']
  expect(sorted(order.toReversed())).toEqual(order)
})

test.each([
  [['1', '', '2,500.50', '-3'], 'right'],
  [['9,50', '1.200,00'], 'right'],
  [['192.168.100.200'], 'left'],
  [['€ 12', '12 %', '0.5', '.5'], 'right'],
  [['0471 55 20 14'], 'left'],
  [['007', '1'], 'left'],
  [['2026-12-01'], 'left'],
  [['', ''], 'left'],
])('aligns a column of %j', (values, alignment) => {
  expect(inferAlignment({ index: 0, rows: values.map((value) => [value]) })).toBe(alignment)
})
