import { expect, test } from 'vitest'
import { createPublisher } from './publisher.ts'

type Topics = { 'word.said': string; 'count.changed': number }

test('a subscriber that throws is reported and the others still get the news', () => {
  const errors: unknown[] = []
  const heard: string[] = []
  const publisher = createPublisher<Topics>((error, topic) => errors.push([topic, (error as Error).message]))
  publisher.subscribe('word.said', () => {
    throw new Error('no')
  })
  const stop = publisher.subscribe('word.said', (word) => heard.push(word))
  publisher.publish('word.said', 'a')
  stop()
  publisher.publish('word.said', 'b')
  expect(heard).toEqual(['a'])
  expect(errors).toEqual([
    ['word.said', 'no'],
    ['word.said', 'no'],
  ])
})

test('a stream contains everything published since the call and ends with its signal', async () => {
  const publisher = createPublisher<Topics>(() => {})
  const ending = new AbortController()
  const stream = publisher.subscribe('count.changed', ending.signal)
  publisher.publish('count.changed', 1)
  publisher.publish('count.changed', 2)
  expect((await stream.next()).value).toBe(1)
  expect((await stream.next()).value).toBe(2)
  const last = stream.next()
  ending.abort()
  expect((await last).done).toBe(true)
})

test('a reader that leaves while it waits releases the stream', async () => {
  const publisher = createPublisher<Topics>(() => {})
  const stream = publisher.subscribe('count.changed', new AbortController().signal)
  const waiting = stream.next()
  await stream.return()
  expect((await waiting).done).toBe(true)
})
