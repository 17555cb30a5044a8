import { expect, test } from 'vitest'
import { CODE_EXTENSION_MIME_TYPES } from './file-extensions.ts'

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

test('the table is whole', () => {
  expect(Object.keys(CODE_EXTENSION_MIME_TYPES)).toHaveLength(111)
})
