const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }
const NAMED: Record<string, { keyCode: number; text?: string }> = {
  Backspace: { keyCode: 8 },
  Tab: { keyCode: 9 },
  Enter: { keyCode: 13, text: '\r' },
  Escape: { keyCode: 27 },
  Space: { keyCode: 32, text: ' ' },
  PageUp: { keyCode: 33 },
  PageDown: { keyCode: 34 },
  End: { keyCode: 35 },
  Home: { keyCode: 36 },
  ArrowLeft: { keyCode: 37 },
  ArrowUp: { keyCode: 38 },
  ArrowRight: { keyCode: 39 },
  ArrowDown: { keyCode: 40 },
  Insert: { keyCode: 45 },
  Delete: { keyCode: 46 },
}

type KeyPress = { key: string; code: string; windowsVirtualKeyCode: number; modifiers: number; text?: string }

/** Returns what DevTools needs to know of a key given as "Enter", "a" or "Control+Shift+k". Throws if the name isn't a key. */
export function keyPressOf(chord: string): KeyPress {
  const parts = chord === '+' ? ['+'] : chord.split(/\+(?!$)/)
  const name = parts.pop() ?? ''
  const modifiers = parts.reduce((sum, part) => sum + (MODIFIERS[part] ?? unknownKey(chord)), 0)
  const types = !(modifiers & ~MODIFIERS.Shift)
  const named = NAMED[name]
  if (named)
    return {
      key: name === 'Space' ? ' ' : name,
      code: name,
      windowsVirtualKeyCode: named.keyCode,
      modifiers,
      ...(types && { text: named.text }),
    }
  const [, number] = /^F(\d\d?)$/.exec(name) ?? []
  if (number) return { key: name, code: name, windowsVirtualKeyCode: 111 + Number(number), modifiers }
  if (Array.from(name).length !== 1) return unknownKey(chord)
  const key = modifiers & MODIFIERS.Shift ? name.toUpperCase() : name
  const code = /[a-z]/i.test(name) ? `Key${name.toUpperCase()}` : /\d/.test(name) ? `Digit${name}` : ''
  return { key, code, windowsVirtualKeyCode: code ? name.toUpperCase().charCodeAt(0) : 0, modifiers, ...(types && { text: key }) }
}

function unknownKey(chord: string): never {
  throw new Error(`No key is called "${chord}"`)
}
