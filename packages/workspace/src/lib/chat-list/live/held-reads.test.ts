/*
 * Checks with real timers that `heldReads` hands over a lone chat without delay and gathers those
 * that follow into few readings.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { ChatId } from '../../ids/folder-name.ts'
import { heldReads } from './held-reads.ts'

test('of many chats that change one after the other, the first is read at once and the others together', async () => {
  const stop = new AbortController()
  const held = heldReads(stop.signal)
  const ids = Array.from({ length: 10 }, (_, number) => `chat-${number}` as ChatId)
  const read: ChatId[][] = []
  const reading = (async () => {
    for await (const due of held.due()) read.push(due)
  })()
  held.hold(ids[0], 0)
  await expect.poll(() => read, { interval: 5 }).toEqual([ids.slice(0, 1)])
  for (const id of ids.slice(1)) {
    held.hold(id, 0)
    await sleep(1)
  }
  await expect.poll(() => read.flat()).toEqual(ids)
  // The nine later chats become due during the 200 ms pause after the first reading. The limit
  // leaves room for slow timers.
  expect(read.length).toBeLessThan(5)
  stop.abort()
  await reading
})
