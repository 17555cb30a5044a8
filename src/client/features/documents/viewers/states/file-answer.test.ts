import { expect, test } from 'vitest'
import { fileAnswerOf } from './file-answer.ts'

test.each([
  [200, '', { kind: 'readable' }],
  [403, 'account', { kind: 'refused', reason: 'account' }],
  [403, 'system', { kind: 'refused', reason: 'system' }],
  [403, '', { kind: 'private' }],
])('an answer of %i with the reason "%s" says that a file is %j', (status, reason, told) => {
  expect(fileAnswerOf({ status, headers: new Headers(reason ? { 'x-tesselwick-refusal': reason } : {}) })).toEqual(told)
})
