/*
 * Checks, over a pair of in-memory ports, that a stream held back by `pacedPort` resumes with the
 * latest value. The page's confirmations are sent by hand, so the test decides how long it seems
 * blocked.
 */
import { setImmediate } from 'node:timers/promises'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import { os, type RouterClient } from '@orpc/server'
import { RPCHandler } from '@orpc/server/websocket'
import { createPorts } from '@tesselwick/desktop/memory/memory-ports.ts'
import { expect, test, vi } from 'vitest'
import { takenMessage } from '../../../src/shared/port-pace.ts'
import { liveRead } from '../../base/live-read.ts'
import { MOST_ON_THE_WAY, pacedPort } from './paced-port.ts'

test('a page that was blocked gets the current state, not a backlog', async () => {
  let value = 0
  let tell = () => {}
  const changes = [(onChange: () => void) => ((tell = onChange), () => {})]
  const router = {
    count: os.handler(({ signal }) => liveRead({ changes, read: () => value, ...(signal && { signal }) })),
    ask: os.handler(() => 'yes'),
  }
  const { main, page } = createPorts()
  new RPCHandler(router).upgrade(pacedPort(main), { context: {} })
  let taken = 0
  page.addEventListener('message', () => taken++)
  // Until a first confirmation arrives, `pacedPort` doesn't wait at all, and the stream would
  // deliver every value.
  page.send(takenMessage(0))
  const client = createORPCClient<RouterClient<typeof router>>(new RPCLink({ websocket: page as unknown as WebSocket }))
  const heard: number[] = []
  const stop = new AbortController()
  const following = (async () => {
    for await (const count of await client.count(undefined, { signal: stop.signal })) heard.push(count)
  })()
  await vi.waitFor(() => expect(heard).toEqual([0]))
  for (; value < 1000; tell()) {
    value++
    // Yielding after each change gives the stream time to send it, so without pacing about 1000
    // values would arrive.
    await setImmediate()
  }
  expect(heard.length).toBeLessThanOrEqual(MOST_ON_THE_WAY)
  expect(await client.ask()).toBe('yes')
  const before = heard.length
  // Confirming everything received wakes the waiting `send`, and the stream's next read finds
  // 1000.
  page.send(takenMessage(taken))
  await vi.waitFor(() => expect(heard.slice(before)).toEqual([1000]))
  stop.abort()
  await expect(following).rejects.toThrow('aborted')
})
