/*
 * Checks that accelerators get each system's key order and signs, however their modifiers were
 * ordered.
 */
import { expect, test } from 'vitest'
import { formatAcceleratorFor, formatAcceleratorTextFor } from './format-accelerator.ts'

// The last column serves both Windows and Linux, which is possible because no row uses Cmd, the
// one modifier they name differently.
test.each([
  ['CmdOrCtrl+Shift+N', ['⇧', '⌘', 'N'], '⇧⌘N', 'Ctrl+Shift+N'],
  ['Shift+Alt+CmdOrCtrl+v', ['⌥', '⇧', '⌘', 'V'], '⌥⇧⌘V', 'Ctrl+Alt+Shift+V'],
  ['CmdOrCtrl', ['⌘'], '⌘', 'Ctrl'],
  ['Space', ['Space'], 'Space', 'Space'],
  ['CmdOrCtrl+Plus', ['⌘', '+'], '⌘+', 'Ctrl++'],
  ['Enter', ['↩'], '↩', 'Enter'],
])('%s is written as on each system', (accelerator, macKeys, mac, elsewhere) => {
  expect(formatAcceleratorFor({ accelerator, os: 'mac' })).toEqual(macKeys)
  expect(formatAcceleratorTextFor({ accelerator, os: 'mac' })).toBe(mac)
  expect(formatAcceleratorTextFor({ accelerator, os: 'windows' })).toBe(elsewhere)
  expect(formatAcceleratorTextFor({ accelerator, os: 'linux' })).toBe(elsewhere)
})
