import { expect, test } from 'vitest'
import { shareEqualDeep } from './share-equal-deep.ts'

const at = (ms: number) => new Date(ms)

test('a changed record is new, and its neighbours stay the same objects', () => {
  const previous = [
    { id: 'a', at: at(1) },
    { id: 'b', at: at(2), tags: ['x'] },
  ]
  const shared = shareEqualDeep(previous, [
    { id: 'a', at: at(1) },
    { id: 'b', at: at(3), tags: ['x'] },
  ])
  expect(shared).not.toBe(previous)
  expect(shared[0]).toBe(previous[0])
  expect(shared[1]).toEqual({ id: 'b', at: at(3), tags: ['x'] })
  expect((shared[1] as { tags?: string[] }).tags).toBe(previous[1].tags)
  expect(shareEqualDeep(previous, structuredClone(previous))).toBe(previous)
  expect(shareEqualDeep(previous, [{ id: 'a', at: at(1) }])).toEqual([previous[0]])
})

test.each([
  ['a key more without a value', { a: 1 }, { a: 1, b: undefined }],
  ['another key that every object inherits', { a: 1 }, { constructor: Object }],
  ['a date and a number', at(1), 1],
  ['an array and an object', [1], { 0: 1 }],
  ['maps', new Map([[1, 1]]), new Map([[1, 1]])],
  ['a key named as the parent', {}, JSON.parse('{"__proto__":{"a":1}}')],
])('%s count as changed', (_, previous, next) => {
  expect(shareEqualDeep(previous, next)).not.toBe(previous)
  expect(shareEqualDeep(previous, next)).toEqual(next)
})
