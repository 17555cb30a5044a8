/*
 * Checks that hatched fills become solid ones in the color between the lines, then in that of the
 * lines, and in gray if both are just white and black or absent.
 */
import { expect, test } from 'vitest'
import { withoutHatching } from './hatching.ts'

const GRAY = 'rgb="FFD9D9D9"'

// A tint makes theme="0" a color of its own, so it's used, while the plain one counts as white.
test.each([
  ['', GRAY],
  ['<fgColor indexed="64"/><bgColor indexed="65"/>', GRAY],
  ['<bgColor theme="0"/>', GRAY],
  ['<bgColor theme="0" tint="-0.25"/>', 'theme="0" tint="-0.25"'],
  ['<fgColor rgb="FF000000"/><bgColor rgb="FFFFFF00"/>', 'rgb="FFFFFF00"'],
  ['<fgColor theme="4"/><bgColor theme="0"/>', 'theme="4"'],
])('a hatched cell with the colors "%s" is filled with %s', (colors, filled) => {
  for (const prefix of ['', 'x:']) {
    // Tags may carry a namespace prefix, which the result has to keep.
    const fill = (type: string, inside: string) =>
      inside.replaceAll('<', `<${prefix}`).replace(/^/, `<${prefix}patternFill patternType="${type}">`) + `</${prefix}patternFill>`
    expect(withoutHatching(fill('lightUp', colors))).toBe(fill('solid', `<fgColor ${filled}/>`))
  }
})

test('cells that aren’t hatched stay as they are', () => {
  const styles =
    '<patternFill patternType="none"/><patternFill patternType="gray125"/><patternFill patternType="solid"><fgColor rgb="FF000000"/></patternFill>'
  expect(withoutHatching(styles)).toBe(styles)
  expect(withoutHatching('<patternFill patternType="darkGrid"/>')).toContain(GRAY)
})
