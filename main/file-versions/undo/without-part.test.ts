/*
 * Checks which text comes out when an agent's change is taken back from a file that a person has
 * edited since. Each row gives the text before the agent, after the agent and as it is now, and
 * all three go in as bytes.
 */
import { expect, test } from 'vitest'
import { withoutPart } from './without-part.ts'

const bytes = (text: string) => new TextEncoder().encode(text)

// `false` as the last value means that `now` has to come back unchanged with `isWhole` false, and
// `undefined` that there is no result at all.
test.each([
  ['the person wrote below', 'a\nb', 'a\nb\nagent', 'a\nb\nagent\nmine', 'a\nb\nmine'],
  ['the person wrote above', 'a\nb\n', 'a\nB\n', 'mine\na\nB\n', 'mine\na\nb\n'],
  ['the agent removed lines', 'a\nb\nc\n', 'a\nc\n', 'a\nc\nmine\n', 'a\nb\nc\nmine\n'],
  ['the person has taken the agent’s part out', 'a\nb\n', 'a\nagent\nb\n', 'a\nb\nmine\n', 'a\nb\nmine\n'],
  ['the person wrote right above and below it', 'a\nb\nc', 'a\nB\nc', 'a\nmine\nB\nmore\nc', 'a\nmine\nb\nmore\nc'],
  ['both changed neighbouring lines', 'a\nb\n', 'A\nb\n', 'A\nmine\n', 'a\nmine\n'],
  ['both changed a paragraph', 'Maarten slept.', 'Marten slept.', 'Mine. Marten slept well.', false],
  ['both changed the same words', 'a\nb\n', 'a\nagent\n', 'a\nagents\n', false],
  ['both changed some of the same words', 'a b\nc', 'A B\nC', 'A mine\nC', false],
  ['both changed a number', 'Sum 1.250,00\nb', 'Sum 1.375,00\nB', 'Sum 2.375,00\nB', false],
  ['both changed a row', 'n,a\nx,1', 'n,a,b\nx,1,', 'n,a,b\nx,1,7', false],
  ['the person wrote between lines that the agent had changed', 'a\nb', 'A\nB', 'A\nmine\nB', false],
  ['both changed how many lines there are', '0\nreturn 1', '1\n\nx = 1\nreturn x', '1\n\nx = 1\ny = 2\nreturn x + y', false],
  ['the text is in an old encoding', 'a\n', 'b\n', 'b\n\u0000', undefined],
])('taking the agent’s part out of a text if %s', (_, found, left, now, wanted) => {
  // The encoder can't write the byte 0xe9 alone, so a closing null character marks the row that
  // uses fixed bytes, which aren't valid UTF-8.
  const isOld = now.endsWith('\u0000')
  const merged = withoutPart({ found: bytes(found), left: bytes(left), now: isOld ? Uint8Array.of(98, 10, 0xe9, 10) : bytes(now) })
  expect(merged && [new TextDecoder().decode(merged.bytes), merged.isWhole]).toEqual(
    wanted === undefined ? wanted : [wanted || now, wanted !== false],
  )
})
