import { expect, test } from 'vitest'
import { readingKeyOf, type RoomInWords } from './reading-keys.ts'

const EMPTY: RoomInWords = { isLongerThanBox: false, isAtStart: true, isAtEnd: true }
const SHORT = { ...EMPTY, isAtStart: false }
const LONG = { isLongerThanBox: true, isAtStart: false, isAtEnd: false }
const none = { altKey: false, ctrlKey: false, metaKey: false, repeat: false, shiftKey: false }

test.each([
  ['PageUp', {}, EMPTY, 'PageUp'],
  ['PageUp', {}, SHORT, 'PageUp'],
  ['PageDown', {}, LONG, undefined],
  ['PageUp', { ctrlKey: true }, EMPTY, undefined],
  ['PageUp', { shiftKey: true }, SHORT, undefined],
  ['Home', {}, EMPTY, undefined],
  ['Home', { ctrlKey: true }, EMPTY, 'Home'],
  ['Home', { ctrlKey: true }, SHORT, undefined],
  ['End', { ctrlKey: true }, SHORT, 'End'],
  ['End', { ctrlKey: true, repeat: true }, SHORT, undefined],
  ['End', { ctrlKey: true }, LONG, undefined],
] as const)('%s with %j held only applies to the chat if the text has no use for it', (key, held, room, expected) => {
  expect(readingKeyOf({ ...none, ...held, key }, false, room)).toBe(expected)
})
