/*
 * Feeds the loop guard texts in pieces, and checks that it trips on loops outside fenced code but
 * not on text that is merely regular.
 */
import { expect, test } from 'vitest'
import { StreamDegeneration } from './degeneration.ts'

const tripsOn = (text: string, size = 7) => {
  const guard = new StreamDegeneration()
  for (let at = 0; at < text.length; at += size) if (guard.push(text.slice(at, at + size))) return true
  return false
}
const table = Array.from({ length: 900 }, (_, row) => `| ${row} | order ${row * 7919} | paid | ${(row * 3.37).toFixed(2)} € |\n`).join('')
const list = Array.from({ length: 400 }, (_, row) => `${row + 1}. Put two boxes of paper and a pair of scissors on this table.\n`).join('')
/**
 * A row is 40 characters. The guard's first hit comes at 4096 characters and its sixth, which
 * trips it, at 9216. The 4000 used as a refrain stay unjudged.
 */
const loop = 'Let me check the file again to be sure.\n'.repeat(2000)

test.each<[string, string, boolean]>([
  ['one sentence over and over', loop, true],
  ['one long paragraph over and over', `${table.slice(0, 600)}\n`.repeat(60), true],
  ['the same in a fenced block', `Here:\n\`\`\`txt\n${loop}\`\`\`\nDone.`, false],
  ['after a fenced block', `\`\`\`\nx\n\`\`\`\n${loop}`, true],
  ['a short refrain', loop.slice(0, 4000), false],
  ['a long table', table, false],
  ['a long list whose rows differ by their number alone', list, false],
])('%s', (_, text, trips) => {
  // Sizes 1 and 2 split a fence's three marks across pushes.
  for (const size of [1, 2, 100, text.length]) expect(tripsOn(text, size)).toBe(trips)
})

test('a reply that stops repeating itself in time may continue', () => {
  const guard = new StreamDegeneration()
  for (let round = 0; round < 5; round++) {
    // In the first round this gives two hits, at 4096 and 5120. The table's new rows then reset
    // the count.
    expect(guard.push(loop.slice(0, 6000))).toBe(false)
    expect(guard.push(table.slice(round * 4000, round * 4000 + 9000))).toBe(false)
  }
})
