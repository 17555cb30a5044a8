/*
 * Checks how a source's address is shortened and how its title and address are combined into a
 * label.
 */
import { expect, test } from 'vitest'
import { parseUrlParts, sourceLabel } from './source-link.tsx'

test.each([
  ['https://www.example.org/guide/', { hostname: 'example.org', pathLabel: '/guide' }],
  ['https://example.org/', { hostname: 'example.org' }],
  ['https://example.org/a?b=1#c', { hostname: 'example.org', pathLabel: '/a?b=1' }],
  ['the minutes of May', { hostname: 'the minutes of May' }],
])('%s', (url, parts) => expect(parseUrlParts(url)).toEqual(parts))

const url = 'https://www.example.org/guide'
// `toEqual` ignores undefined properties, so rows leave out a missing `marker` or `secondary`.
// "Ab" gives way to the address because a title needs at least three characters.
test.each([
  ['A guide', { primary: 'A guide', secondary: 'example.org' }],
  ['example.org', { primary: 'example.org' }],
  [url, { primary: 'example.org/guide' }],
  ['Ab', { primary: 'example.org/guide' }],
  ['[12]', { marker: '[12]', primary: 'example.org/guide' }],
])('a source titled "%s"', (title, words) => expect(sourceLabel({ title, url })).toEqual(words))
