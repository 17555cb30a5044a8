import { expect, test } from 'vitest'
import type { HeldKey } from '../../page/guest-news.ts'
import { dueKeys } from './due-keys.ts'

const CONTROL = 2
const SHIFT = 8
const key = (at: number, key: string, modifiers = 0, isDown = true): HeldKey => {
  return { at, isDown, key, code: '', keyCode: 0, modifiers, location: 0, isRepeat: false }
}

test.for<[string, HeldKey[], string, string]>([
  ['letters go out together, in the order in which they were pressed', [key(3, 'c'), key(1, 'a'), key(2, 'B', SHIFT)], 'aBc', ''],
  ['what follows a shortcut waits for its answer', [key(1, 'a'), key(2, 'k', CONTROL), key(3, 'b')], 'ak', 'b'],
  ['so does what follows a key that may close or open something', [key(1, 'Enter'), key(2, 'b'), key(3, 'Escape')], 'Enter', 'bEscape'],
  ['a key that comes up changes nothing', [key(1, 'Enter', 0, false), key(2, 'Shift', SHIFT), key(3, 'A', SHIFT)], 'EnterShiftA', ''],
])('%s', ([, kept, now, later]) => {
  const due = dueKeys(kept)
  expect([due.now, due.later].map((keys) => keys.map((each) => each.key).join(''))).toEqual([now, later])
})
