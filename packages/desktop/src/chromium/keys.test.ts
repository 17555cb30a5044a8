import { expect, test } from 'vitest'
import { keyPressOf } from './keys.ts'

test.each([
  ['a', { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 0, text: 'a' }],
  ['Shift+a', { key: 'A', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 8, text: 'A' }],
  ['Control+a', { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 }],
  ['Enter', { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, modifiers: 0, text: '\r' }],
  ['Control++', { key: '+', code: '', windowsVirtualKeyCode: 0, modifiers: 2 }],
  ['F11', { key: 'F11', code: 'F11', windowsVirtualKeyCode: 122, modifiers: 0 }],
  ['é', { key: 'é', code: '', windowsVirtualKeyCode: 0, modifiers: 0, text: 'é' }],
])('%s is pressed like on a keyboard', (chord, press) => expect(keyPressOf(chord)).toEqual(press))

test.each(['Ctrl+a', 'Entr', ''])('%j is not a key', (chord) => expect(() => keyPressOf(chord)).toThrow('No key is called'))
