import { expect, test } from 'vitest'
import { wholeJSON, withWholeText } from './whole-text.ts'

const HALF = '\ud83d'

test('halves of characters are replaced everywhere, and unaffected values are not copied', () => {
  const bytes = new Uint8Array([1])
  const at = new Date()
  const whole = { a: ['😀', { b: 'x' }], at, bytes }
  expect(withWholeText(whole)).toBe(whole)
  const part = { kept: whole, cut: [`a${HALF}`, 1, null], [`key\ude00`]: undefined }
  const mended = withWholeText(part)
  expect(mended).toEqual({ kept: whole, cut: ['a\ufffd', 1, null], ['key\ufffd']: undefined })
  expect(mended.kept).toBe(whole)
  expect(part.cut[0]).toBe(`a${HALF}`)
})

test.each([HALF, `\\${HALF}`, `\\\\${HALF}\ude00 \ude00`, '\\ud83d', '\\\\ud83d "\n\\', '😀 \u2028'])(
  'JSON of %j is read back completely',
  (text) => {
    expect(JSON.parse(wholeJSON(JSON.stringify({ text })))).toEqual({ text: text.toWellFormed() })
  },
)
