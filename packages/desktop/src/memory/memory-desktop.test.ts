import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import { os, type RouterClient } from '@orpc/server'
import { RPCHandler, type MinimalWebsocket } from '@orpc/server/websocket'
import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import type { Desktop } from '../types/desktop.ts'
import { createMemoryDesktop } from './memory-desktop.ts'

const router = {
  double: os.input(z.number()).handler(({ input }) => input * 2),
  count: os.handler(async function* () {
    for (let count = 1; ; count++) yield count
  }),
}

test('procedures and streams work over a page’s port until the page reloads', async () => {
  const desktop = createMemoryDesktop()
  const handler = new RPCHandler(router)
  ;(desktop satisfies Desktop).bridge.onPort((_window, port) => handler.upgrade(port as MinimalWebsocket))
  const window = await desktop.windows.open({ bootValues: { a: 1 } })
  const port = window.page.openPort()
  const closed = vi.fn<() => void>()
  port.addEventListener('close', closed)
  const client = createORPCClient<RouterClient<typeof router>>(new RPCLink({ websocket: port as unknown as WebSocket }))
  expect(await client.double(21)).toBe(42)
  const seen: number[] = []
  for await (const count of await client.count()) if (seen.push(count) === 3) break
  expect(seen).toEqual([1, 2, 3])
  await window.setBootValues({ a: 2 })
  expect(await window.page.boot()).toEqual({ a: 1 })
  await window.reload()
  expect(await window.page.boot()).toEqual({ a: 2 })
  expect(closed).toHaveBeenCalledOnce()
  await expect(client.double(1)).rejects.toThrow('not open')
})

test('windows keep their order, report events, and close only if the app allows it', async () => {
  const { windows } = createMemoryDesktop()
  const one = await windows.open({ bootValues: {} })
  const two = await windows.open({ bootValues: {} })
  const behind = await windows.open({ bootValues: {}, focus: false })
  expect(windows.list()).toEqual([two, one, behind])
  const told: unknown[] = []
  for (const name of ['focus', 'blur', 'moved', 'closed', 'crashed'] as const) one.on(name, (event) => told.push(name, event))
  const stopHolding = one.on('closing', (event) => event.hold())
  await one.focus()
  expect(windows.inFront()).toBe(one)
  one.move({ bounds: { left: 5 } })
  one.blur()
  one.crash()
  expect([one.closeByPerson(), one.isOpen()]).toEqual([false, true])
  stopHolding()
  expect([one.closeByPerson(), one.isOpen()]).toEqual([true, false])
  const moved = { bounds: { left: 5, top: 0, width: 1200, height: 800 }, state: 'normal' }
  expect(told).toEqual([
    'focus',
    undefined,
    'moved',
    moved,
    'blur',
    undefined,
    'crashed',
    { reason: 'crashed', exitCode: 11 },
    'closed',
    undefined,
  ])
  expect(windows.list()).toEqual([two, behind])
})

test('pages can send requests, and guests load, go back and end with their window', async () => {
  const { windows, bridge, origin, capabilities } = createMemoryDesktop()
  const window = await windows.open({ bootValues: {} })
  bridge.answerSync('name', (value, asking) => [value, asking.id])
  expect(window.page.askSync('name', 1)).toEqual([1, window.id])
  expect(() => window.page.askSync('other')).toThrow('Nobody answers')

  const content = Buffer.from('0123456789')
  origin.handle('files', ({ path, query }) => {
    if (path !== 'a b/ü#.txt' || query.get('v') !== '1') return { status: 404 }
    return { size: 10, async *read(start, end) { yield content.subarray(start, end) } } // prettier-ignore
  })
  const fetched = await origin.fetch(`${origin.addressOf('files', 'a b/ü#.txt')}?v=1`, { headers: { Range: 'bytes=2-4' } })
  expect([fetched.status, fetched.body.toString(), fetched.headers['content-range']]).toEqual([206, '234', 'bytes 2-4/10'])

  const guest = await capabilities.guests.claim(window, 'tab')
  capabilities.guests.onLoad((address) => (address.includes('nowhere') ? { error: 'No such host' } : { title: `At ${address}` }))
  await guest.load('https://a.test/')
  await guest.load('https://b.test/')
  await expect(guest.load('https://nowhere.test/')).rejects.toThrow('No such host')
  expect(await guest.step(-1)).toBe(true)
  expect(guest.state()).toMatchObject({ address: 'https://a.test/', title: 'At https://a.test/', canGoForward: true })
  await window.close()
  expect(capabilities.guests.of('tab')).toBeUndefined()
})
