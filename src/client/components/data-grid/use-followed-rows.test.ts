import { expect, test } from 'vitest'
import { placeAfter } from './use-followed-rows.ts'

const rows = (...names: string[]) => names.map((name) => [name])

test.each([
  ['where it was', rows('a', 'b', 'c'), 1],
  ['below new rows', rows('new', 'newer', 'a', 'b', 'c'), 3],
  ['below new rows and changed itself', rows('new', 'a', 'B', 'c'), 2],
  ['first, as those above it are gone', rows('b', 'c'), 0],
  ['gone', rows('a', 'c'), undefined],
  ['in a table without rows', rows(), undefined],
])('the second of three rows is found %s', (_, after, place) => {
  expect(placeAfter(1, rows('a', 'b', 'c'), after)).toBe(place)
})
