/*
 * Checks how the questions about a search are split into requests, and how scored answers become a
 * ranked list, without calling a model.
 */
import { expect, test } from 'vitest'
import { fittingChats, requestsFor } from './related-chats.ts'

const chats = (count: number) => Array.from({ length: count }, (_, at) => ({ title: `Chat ${at}` }))

// The question about the search itself counts too: 99 chats make 100 questions, which need three
// requests of up to 34.
test.each([
  [99, [34, 34, 32]],
  [39, [40]],
  [0, [1]],
])('%i chats are sent to the model in parts of %j', (count, sizes) => {
  const parts = requestsFor('tax', chats(count))
  expect(parts.map(({ questions }) => Object.keys(questions).length)).toEqual(sizes)
  expect(Object.keys(parts[0].questions)).toContain('meaningful')
})

test('random letters match no chat, and a topic matches those that are certain enough, the best first', () => {
  const answers = { 0: { noul: 0.8 }, 1: { noul: 0.2 }, 2: { noul: 0.95 } }
  // There is no answer for 'd', which counts as 0.
  expect(fittingChats(['a', 'b', 'c', 'd'], { answers: { ...answers, meaningful: { noul: 0.9 } } })).toEqual(['c', 'a'])
  expect(fittingChats(['a', 'b', 'c'], { answers: { ...answers, meaningful: { noul: 0.1 } } })).toEqual([])
  expect(fittingChats(['a'], { answers })).toEqual([])
})
