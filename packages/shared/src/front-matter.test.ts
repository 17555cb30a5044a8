/*
 * Covers the way from a raw text to its header fields: splitting off the block, reading the known
 * fields from it, and `splitHeaders`, which does both and also takes plain header lines.
 */
import { expect, test } from 'vitest'
import { readFrontMatter, splitFrontMatter, splitHeaders } from './front-matter.ts'

test.each([
  ['---\ntitle: a\n---\nbody', { ok: true, block: '\ntitle: a', body: 'body', fm: '---\ntitle: a\n---\n' }],
  ['---\r\na: 1\r\nb: 2\r\n---\r\nx\r\n', { ok: true, block: '\na: 1\nb: 2', body: 'x\r\n', fm: '---\r\na: 1\r\nb: 2\r\n---\r\n' }],
  ['---\n---', { ok: true, block: '\n', body: '', fm: '---\n---' }],
  ['---\na: b --- c\n----\n', { ok: false, reason: 'unterminated', body: '---\na: b --- c\n----\n', fm: '' }],
  ['text\n---\na\n---\n', { ok: false, reason: 'no-frontmatter', body: 'text\n---\na\n---\n', fm: '' }],
])('the front matter of %j', (text, split) => {
  expect(splitFrontMatter(text)).toEqual(split)
})

// Plain values are taken from their line, so "#5" stays. Quoted values and lists come from the
// YAML parser, where the last duplicate wins. If parsing fails, as with `"half`, the lines count
// as written.
test.each([
  ['\nsubject: Room #5 at noon', { subject: 'Room #5 at noon' }],
  ['\nTo: "a@x.test"\nsubject: one\nsubject: two', { to: 'a@x.test', subject: 'two' }],
  ['\nto: "a@x.test"\ncc:\n  - b@x.test\n  - c@x.test\nother: 1', { to: 'a@x.test', cc: 'b@x.test, c@x.test' }],
  ['\nto: @anna\nsubject: "half', { to: '@anna', subject: '"half' }],
  ['\nconstructor: x\n__proto__: y', {}],
])('the fields of %j', (block, fields) => {
  expect(readFrontMatter(block)).toEqual(fields)
})

// An unclosed block gives an empty body, and its cut-off line "subj" is skipped for lack of a
// colon.
test.each([
  ['To: Anna\nSubject: Hi\n\nWords: here\n', { body: '\nWords: here\n', fields: { to: 'Anna', subject: 'Hi' } }],
  ['---\nto: Anna\nsubj', { body: '', fields: { to: 'Anna' } }],
  ['---\nto: Anna\n---\nWords', { body: 'Words', fields: { to: 'Anna' } }],
  ['Note: no header of a message\nTo: x', { body: 'Note: no header of a message\nTo: x', fields: {} }],
])('the headers of %j', (text, split) => {
  expect(splitHeaders(text)).toEqual(split)
})
