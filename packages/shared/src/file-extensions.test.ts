/*
 * Checks the media types looked up by extension, and that the table of kinds behind them is
 * unambiguous.
 */
import { expect, test } from 'vitest'
import { CODE_EXTENSION_MIME_TYPES } from './file-extensions.ts'
import { KINDS_OF_FILE, type KindOfFile } from './kinds-of-file.ts'

test.each([
  ['ts', 'text/typescript'],
  ['mdx', 'text/plain'],
  ['jsonl', 'text/plain'],
  ['png', undefined],
  ['txt', undefined],
  ['constructor', undefined],
])('%s is %s', (extension, type) => {
  expect(CODE_EXTENSION_MIME_TYPES[extension]).toBe(type)
})

test.each(['extensions', 'names'] as const)('no %s belongs to two kinds of files', (key) => {
  const kinds: KindOfFile[] = Object.values(KINDS_OF_FILE)
  const all = kinds.flatMap((kind) => [kind, ...(kind.further ?? [])].flatMap((row) => row[key]?.split(/\s+/) ?? []))
  // Keeps repeated words and those with capitals, so a failure shows the offenders themselves.
  expect(all.filter((word, at) => all.indexOf(word) !== at || word !== word.toLowerCase())).toEqual([])
})

test('the table is complete', () => {
  // Changes with each extension added to or removed from the code, jsonl or markdown kinds.
  expect(Object.keys(CODE_EXTENSION_MIME_TYPES)).toHaveLength(111)
})
