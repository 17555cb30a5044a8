/*
 * Checks that merged commands are ordered by start time, whichever list they come from.
 */
import { expect, test } from 'vitest'
import { inTheirPlaces } from './chat-commands.ts'

test('a command keeps its place among the others when it ends', () => {
  const [first, second] = ['first', 'second'].map((id, index) => ({ id, sessionId: 'ses_1', startedAt: 1000 + index }))
  const order = (...lists: Parameters<typeof inTheirPlaces>) => inTheirPlaces(...lists).map(({ id }) => id)
  expect(order([first, second])).toEqual(['first', 'second'])
  // The running list is spread first, so only sorting 1000 before 1001 puts `first` ahead.
  expect(order([second], [{ ...first, ranMs: 10 }])).toEqual(['first', 'second'])
})
