/*
 * Checks the formatter with a page text that is longer than the limit, and with an answer that
 * lacks its list of fields.
 */
import { expect, test } from 'vitest'
import { pageTextOf } from './page-text.ts'

test('a long page’s text is cut to make room for its form fields, and an invalid answer gives nothing', () => {
  const read = pageTextOf({ fields: ['Name: "Ada"'], text: 'a'.repeat(30_000) }) ?? ''
  expect(read).toHaveLength(20_000)
  expect(read).toMatch(/aaa\n\nForm fields, as they are filled in now:\nName: "Ada"$/)
  expect(pageTextOf({ text: 'a' })).toBeUndefined()
})
