/*
 * Checks which guides count as read for a given output, and that they are reported by digest.
 */
import { expect, test } from 'vitest'
import { guidesMessage } from '../capabilities/dispatch.ts'
import { guideDigest, guidesShown } from './guides-shown.ts'

test('a guide counts as read if the output contains all of it', () => {
  const guide = 'Ask for pages with ?api_key=YOUR_KEY.\n'
  const message = guidesMessage([{ app: 'mail', guide }], 'cli')
  const handOffs = [{ app: 'mail', guide, message }]
  const read = [{ app: 'mail', guide: guideDigest(guide) }]
  expect(guidesShown(handOffs, `before\n${message}after`)).toEqual(read)
  // A script prints the guide, with the keys removed from its output.
  expect(guidesShown(handOffs, message.replace('YOUR_KEY.', '***'))).toEqual(read)
  // The same guide handed over twice is reported once, because results are keyed by app.
  expect(guidesShown([...handOffs, ...handOffs], message)).toEqual(read)
  // An empty, shortened or unrelated output doesn't count as reading.
  for (const output of ['', message.slice(0, 200), 'done']) expect(guidesShown(handOffs, output)).toEqual([])
})
