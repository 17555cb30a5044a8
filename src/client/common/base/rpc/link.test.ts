/*
 * Runs the link against a real RPC handler over two joined in-memory ports, so that a test decides
 * when the connection opens and closes. The tests call `turn` on the window's end only, and the
 * link reacts to that end's state and events.
 */
import { createORPCClient } from '@orpc/client'
import { os, type RouterClient } from '@orpc/server'
import { RPCHandler, type MinimalWebsocket } from '@orpc/server/websocket'
import { expect, test, vi } from 'vitest'
import { createLink } from './link.ts'

class End extends EventTarget {
  readyState = 0
  far?: End
  send = (data: unknown) => queueMicrotask(() => this.far?.dispatchEvent(new MessageEvent('message', { data })))
  turn(name: 'open' | 'close') {
    // The state must change before the event: calls that waited for it read `readyState` as soon
    // as they resume.
    this.readyState = name === 'open' ? 1 : 3
    this.dispatchEvent(new Event(name))
  }
}

function connect() {
  const left = vi.fn<() => void>()
  const router = {
    now: os.handler(() => new Date(0)),
    never: os.handler(() => new Promise(() => {})),
    once: os.handler(async function* ({ signal }) {
      // Aborting the handler's signal is how the server side shows that the reader has gone.
      signal?.addEventListener('abort', left)
      yield 1
      await new Promise(() => {})
    }),
  }
  const [port, far] = [new End(), new End()]
  ;[port.far, far.far] = [far, port]
  new RPCHandler(router).upgrade(far as unknown as MinimalWebsocket, { context: {} })
  return { client: createORPCClient<RouterClient<typeof router>>(createLink(port as unknown as WebSocket)), left, port }
}

test('a call waits for the port to open, and a reader that leaves ends its stream', async () => {
  const { client, left, port } = connect()
  const early = client.now()
  // Gives the early call time to reach its wait while the port is still connecting.
  await new Promise((resolve) => setTimeout(resolve))
  port.turn('open')
  expect(await early).toEqual(new Date(0))
  for await (const value of await client.once()) if (value) break
  await vi.waitFor(() => expect(left).toHaveBeenCalled())
})

test('if the port closes, pending calls and streams fail, and so do later ones', async () => {
  const { client, port } = connect()
  port.turn('open')
  const call = client.never()
  const stream = await client.once()
  // Takes the only value, so the following `next` is still pending when the port closes.
  await stream.next()
  const next = stream.next()
  port.turn('close')
  const ends = await Promise.allSettled([call, next, client.now()])
  expect(ends.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected'])
})
