/*
 * Checks that front matter of other programs survives reading and rewriting. Each block is split
 * off, read with `id` and `created` as the app's own keys, and written again above an empty text.
 */
import { expect, test } from 'vitest'
import { splitFrontMatter } from './front-matter.ts'
import { readKeys, underOthers } from './other-keys.ts'

const rewritten = (block: string) => {
  const split = splitFrontMatter(`---\n${block}---\n`)
  return split.ok && underOthers('', readKeys(split.block, new Set(['id', 'created']))?.others)
}

test('the person’s own front matter stays as they wrote it', () => {
  const own = `# Where we live
zip: 01069   # as on letters
phone: +49 351 123

# From the bank
account: 123456789012345678
2024: 1_000
list:
- 1.10
  # the second
- 0x10
"quoted": yes
text: |+
  Two lines

empty:
flow: { a: 1e3,
  b: 2 }
# The end
`
  expect(rewritten(own)).toBe(`---\n${own}---\n`)
  // The comment above the dropped `created` moves on to the next kept key, `b`. `id2` stays, since
  // only whole names count.
  expect(rewritten(`id: a\n# Mine\ncreated: 2026-01-01\n\nb: 01\nid2: 02`.replace(/$/, '\n'))).toBe('---\n# Mine\n\nb: 01\nid2: 02\n---\n')
})

test.each([
  ['b: &one 1.10\na: *one\n', 'a: 1.1\nb: 1.1\n'],
  ['{ id: x, b: 1.10, a: 2 }\n', 'a: 2\nb: 1.10\n'],
  ['  b: 1.10\n  id: x\n', 'b: 1.10\n'],
  ['? b\n: 1.10\n', 'b: 1.10\n'],
])('the values of %j are kept', (block, kept) => expect(rewritten(block)).toBe(`---\n${kept}---\n`))
