import { expect, test } from 'vitest'
import { detectIndent } from './detect-indent.ts'
import { MAX_EDITABLE_CHARS } from '../../../../shared/text-edits.ts'
import { MAX_EDITABLE_LINE, readOnlyReason } from './read-only-reason.ts'

test.each([
  ['    a\n b\n b\n b', 4],
  ['\ta\n\tb\n    c', '\t'],
  ['\ta\n  b', 2],
  ['a\nb', 2],
  [`${' '.repeat(10)}a`, 8],
  ['   \n\t\n  a', 2],
])('%j is indented by %j', (text, indent) => expect(detectIndent(text)).toBe(indent))

const line = 'x'.repeat(MAX_EDITABLE_LINE)
test.each([
  ['a line as long as may be', `a\n${line}\nb`, /none/],
  ['a longer one', `a\n${line}\r\nb`, /very long lines/],
  ['a longer one at the end', `a\n${line}x`, /very long lines/],
  ['bytes that are no text', 'a\0b', /not text/],
  ['as much text as may be', 'ab\n'.repeat(MAX_EDITABLE_CHARS).slice(0, MAX_EDITABLE_CHARS), /none/],
  ['more text', 'ab\n'.repeat(MAX_EDITABLE_CHARS).slice(0, MAX_EDITABLE_CHARS + 1), /too large/],
])('%s', (_, text, reason) => {
  expect(readOnlyReason(text) ?? 'none').toMatch(reason)
})
