import { expect, test } from 'vitest'
import { normalize, serializeError, type SerializedError } from './serialize-error.ts'

const throwing = () => {
  throw new Error('hostile')
}

test('an error keeps its type, message, stack, own data and causes in order', () => {
  const cause = new TypeError('deep')
  const error = Object.assign(new AggregateError([new RangeError('one'), 'no error', new Error('two')], 'all', { cause }), { status: 503 })
  const serialized = serializeError(error)
  expect(serialized).toMatchObject({ type: 'AggregateError', value: 'all', stack: error.stack, data: { status: 503 } })
  expect(serialized.links?.map((link) => [link.source, link.error.type])).toEqual([
    ['cause', 'TypeError'],
    ['errors[0]', 'RangeError'],
    ['errors[2]', 'Error'],
  ])
  expect(serializeError(new Error('x', { cause: 'words' }))).toMatchObject({ data: { cause: 'words' } })
  const both = new SuppressedError(new Error('later'), new Error('first'))
  expect(serializeError(both).links?.map((link) => link.source)).toEqual(['error', 'suppressed'])
})

test('a chain of twelve errors, or one that is its own cause, becomes ten errors', () => {
  let error = new Error('0')
  for (let i = 1; i < 12; i++) error = new Error(String(i), { cause: error })
  const count = (at: SerializedError): number => 1 + (at.links ?? []).reduce((sum, link) => sum + count(link.error), 0)
  expect(count(serializeError(error))).toBe(10)
  const own = new Error('own')
  own.cause = own
  expect(count(serializeError(own))).toBe(10)
})

class Ticket {}

test.each([
  ['words', 'words'],
  [7, 'Non-Error exception captured with value: 7'],
  [null, 'Non-Error exception captured with value: null'],
  [Symbol('s'), 'Non-Error exception captured with value: Symbol(s)'],
  [{ b: 1, a: 2 }, 'Object captured as exception with keys: a, b'],
  [new Ticket(), "'Ticket' captured as exception with keys: [object has no keys]"],
  [{ name: 'Stop', message: 'now' }, "'Stop' captured as exception with message 'now'"],
  [{ ['k'.repeat(60)]: 1 }, `Object captured as exception with keys: ${'k'.repeat(40)}…`],
])('a thrown value that is not an error is described (%#)', (thrown, value) => {
  expect(serializeError(thrown)).toMatchObject({ type: 'Error', value, synthetic: true })
  expect(serializeError(thrown).data !== undefined).toBe(typeof thrown === 'object' && thrown !== null)
})

test('an error inside a thrown object is the one that is reported', () => {
  const serialized = serializeError({ reason: new TypeError('inside'), at: 3 })
  expect(serialized).toMatchObject({ type: 'TypeError', value: 'inside', data: { __serialized__: { at: 3, reason: 'TypeError: inside' } } })
  expect(serialized.synthetic).toBeUndefined()
})

test('every kind of value is printed as JSON', () => {
  const own: Record<string, unknown> = {}
  own.self = own
  const twice = { a: 1 }
  expect(
    normalize([
      NaN,
      5n,
      undefined,
      () => {},
      new Date(NaN),
      new URL('https://a.b/'),
      new Uint8Array(3),
      new Map([['k', new Set([1])]]),
      own,
      [twice, twice],
    ]),
  ).toEqual([
    '[NaN]',
    '[BigInt: 5]',
    '[undefined]',
    '[Function: <anonymous>]',
    '[Invalid Date]',
    'https://a.b/',
    '[Uint8Array(3 bytes)]',
    { k: [1] },
    { self: '[Circular ~]' },
    [{ a: 1 }, { a: 1 }],
  ])
  expect((normalize(Array(60).fill(0)) as unknown[]).slice(49)).toEqual([0, '[10 more]'])
  expect(normalize(Object.fromEntries(Array(60).entries()))).toMatchObject({ '[more]': '10 more properties' })
  expect(normalize([[[[1]]]])).toEqual([[['[Array]']]])
})

const endless = (): object => ({ toJSON: endless, at: 1 })
const wide = (depth: number): unknown => (depth ? Array.from({ length: 60 }, () => wide(depth - 1)) : 'x'.repeat(5000))
const chainOf = (length: number, data: () => object): Error =>
  Object.assign(new Error('m', length > 1 ? { cause: chainOf(length - 1, data) } : {}), data())
const revoked = Proxy.revocable({}, {})
revoked.revoke()

test.each([
  [
    'getters that throw',
    Object.defineProperties(new Error('m'), {
      name: { get: throwing },
      message: { get: throwing },
      stack: { get: throwing },
      more: { get: throwing, enumerable: true },
    }),
  ],
  ['a proxy that refuses everything', new Proxy({}, { get: throwing, ownKeys: throwing, getPrototypeOf: throwing, has: throwing })],
  ['a revoked proxy', revoked.proxy],
  ['a JSON form without end', Object.assign(new Error('m'), endless(), { more: endless() })],
  ['a JSON form that throws', { toJSON: throwing, a: 1 }],
  ['a list of errors that refuses everything', Object.assign(new Error('m'), { errors: new Proxy([], { get: throwing }) })],
  ['a list without end of what are no errors', Object.assign(new Error('m'), { errors: Array(2 ** 28) })],
  ['a large buffer', new Uint8Array(20_000_000)],
  ['a huge value', Object.assign(new Error('m'.repeat(5_000_000)), { data: wide(3) })],
  [
    'huge values all along a chain of causes',
    chainOf(10, () => Object.fromEntries(Array.from({ length: 50 }, (_, i) => [`k${i}`, wide(2)]))),
  ],
  ['an object without a class', Object.assign(Object.create(null), { toString: null })],
])('%s gives a small error and does not fail', (_name, thrown) => {
  const before = process.threadCpuUsage()
  const text = JSON.stringify(serializeError(thrown))
  expect(text.length).toBeLessThan(3_000_000)
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(1000)
})

test('a message of any length keeps the frames in the stack', () => {
  expect(serializeError(new Error('line\n'.repeat(100_000))).stack).toContain('serialize-error.test.ts')
})
