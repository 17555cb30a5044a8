/*
 * Checks isWritingKey with hand-made key presses. The operating system is passed in, so the
 * results don't depend on the machine that runs the tests.
 */
import { expect, test } from 'vitest'
import { isWritingKey } from './writing-keys.ts'

const press = (key: string, held: Partial<Record<'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey', true>> = {}) => ({
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
  ...held,
  key,
  keyCode: 0,
})
const ctrl = (key: string) => press(key, { ctrlKey: true })

test('who types, pastes, cuts, formats or undoes in a document wants to change it, and who copies, searches or moves about doesn’t', () => {
  const writing = [press('a'), press('A', { shiftKey: true }), press('Delete'), ...['v', 'x', 'z', 'b', 'i'].map(ctrl)]
  const reading = [
    press('ArrowDown'),
    press('Enter'),
    press('x', { ctrlKey: true, shiftKey: true }),
    ...['a', 'c', 'f', 'Control'].map(ctrl),
  ]
  // Filtering for the misjudged presses makes a failure list them.
  expect(writing.filter((key) => !isWritingKey(key, 'linux'))).toEqual([])
  expect(reading.filter((key) => isWritingKey(key, 'linux'))).toEqual([])
  // Ctrl with the same letter counts as writing in the Linux list above.
  expect(isWritingKey(press('i', { metaKey: true }), 'mac')).toBe(false)
})
