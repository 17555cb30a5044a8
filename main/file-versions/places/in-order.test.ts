/*
 * Checks that `inOrder` puts moves, written as `from>to`, into an order in which they can be
 * carried out one after another.
 */
import { expect, test } from 'vitest'
import { inOrder } from './in-order.ts'

// Once `/f>/g` is done, `/f/x` is found at `/g/x`, so later moves start there, or drop out if that
// is their target.
test.each([
  ['each file takes the next one’s name', ['/a>/b', '/b>/c'], ['/b>/c', '/a>/b']],
  ['a file leaves a renamed folder', ['/f/x>/x', '/f>/g'], ['/f>/g', '/g/x>/x']],
  ['a file goes into a renamed folder', ['/x>/g/x', '/f>/g'], ['/f>/g', '/x>/g/x']],
  ['a file is renamed in a renamed folder', ['/f/x>/g/y', '/f>/g'], ['/f>/g', '/g/x>/g/y']],
  ['a file goes into a new folder of the old name', ['/x>/f/x', '/f>/g'], ['/f>/g', '/x>/f/x']],
  ['a file only moves with its folder', ['/f>/g', '/f/x>/g/x'], ['/f>/g']],
])('%s', (_, found, ordered) => {
  const moves = found.map((move) => ({ from: move.split('>')[0], to: move.split('>')[1] }))
  expect(inOrder(moves).map(({ from, to }) => `${from}>${to}`)).toEqual(ordered)
})
