/*
 * Checks how platform names, modifier keys, wheel movements and shortcuts are translated, with the
 * system passed in where it matters, so that the results don't depend on the machine running the
 * tests.
 */
import { expect, test } from 'vitest'
import { acceleratorOf, commandKeyHeld, normalizeWheelDeltaPx, osOf } from './os-conventions.ts'

// Every name other than the first two falls back to `linux`, even an empty one.
test.each([
  ['darwin', 'mac'],
  ['win32', 'windows'],
  ['linux', 'linux'],
  ['freebsd', 'linux'],
  ['', 'linux'],
])('%j is %s', (platform, os) => {
  expect(osOf(platform)).toBe(os)
})

test('the command key is Cmd on macOS and Ctrl elsewhere', () => {
  const meta = { metaKey: true, ctrlKey: false }
  const control = { metaKey: false, ctrlKey: true }
  expect([commandKeyHeld(meta, 'mac'), commandKeyHeld(control, 'mac')]).toEqual([true, false])
  expect([commandKeyHeld(meta, 'windows'), commandKeyHeld(control, 'linux')]).toEqual([false, true])
})

test('a wheel that counts in lines is converted to pixels', () => {
  expect(normalizeWheelDeltaPx({ deltaMode: 1, deltaY: 3 })).toBe(48)
  // The second argument replaces `deltaY`, while the event still decides the unit: -1 line × 16 is
  // -16.
  expect(normalizeWheelDeltaPx({ deltaMode: 1, deltaY: 3 }, -1)).toBe(-16)
  expect(normalizeWheelDeltaPx({ deltaMode: 0, deltaY: 3 })).toBe(3)
  expect(normalizeWheelDeltaPx({ deltaMode: 2, deltaY: 3 })).toBe(3)
})

test('a pressed shortcut is written as an accelerator', () => {
  expect(acceleratorOf({ key: 'V', alt: true, shift: false })).toBe('Alt+CmdOrCtrl+V')
})
