/*
 * Checks how rows and columns are found again after another writer's change, on plain lists of
 * cells and without rendering the hook.
 */
import { expect, test } from 'vitest'
import { columnsAfter, placesAfter, withColumns } from './use-followed-rows.ts'

const rows = (...names: string[]) => names.map((name) => name.split(','))

test.each([
  ['where it was', rows('a', 'b', 'c'), 1, true],
  ['below new rows', rows('new', 'newer', 'a', 'b', 'c'), 3, true],
  ['as another one, below a new row', rows('new', 'a', 'B', 'c'), 2, false],
  ['first, as those above it are gone', rows('b', 'c'), 0, true],
  ['gone, with the next one in its place', rows('a', 'c'), 1, false, true],
])('the second of three rows is found %s', (_, after, place, isSame, isRemoved?: boolean) => {
  // In the last case, "a" is at 0, so the lost row would be at 0 + 1 - 0 = 1, but "c" is already
  // there, which makes it removed. In the other cases `isRemoved` is undefined, which `toEqual`
  // treats like a missing key.
  expect(placesAfter(rows('a', 'b', 'c'), after)(1)).toEqual({ place, isSame, isRemoved })
})

test('one of several empty rows is still recognised after somebody filled it', () => {
  expect(placesAfter(rows('a,1', ',', ',', ','), rows('a,1', ',', 'b,', ','))(2)).toEqual({ place: 2, isSame: true })
})

test.each([
  ['behind a new one', ['id', 'name', 'town'], 2],
  ['where it was, under another name', ['name', 'place'], 1],
  ['where it was, if others have its name', ['town', 'town'], 1],
])('the column in which the person writes is found %s', (_, now, column) => {
  expect(columnsAfter(['name', 'town'], now)(1)).toBe(column)
})

test('a row is found after a program has sorted the table, filled in a column and put another one in front', () => {
  // The old columns are now at 1, 2 and 3, so the ids are dropped, and only "paid" still differs
  // when the rows are matched.
  const now = withColumns(['name', 'town', 'paid'], ['id', 'name', 'town', 'paid'], rows('1,Ann,Ede,yes', '2,Bo,Ede,yes', '3,Cy,Urk,yes'))
  expect(placesAfter(rows('Cy,Urk,', 'Ann,Ede,', 'Bo,Ede,'), now)(1)).toEqual({ place: 0, isSame: true })
})
