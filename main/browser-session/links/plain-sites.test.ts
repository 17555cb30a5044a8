import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import { createPlainSites } from './plain-sites.ts'

test('a device without encryption is reached if the person named no scheme, and a server on the internet is not', async () => {
  const load = vi.fn<(targetId: string, address: string) => Promise<void>>(async () => {})
  const addresses: Record<string, string[]> = { 'nas.test': ['127.0.0.1'], 'shop.test': ['127.0.0.1', '93.184.216.34'] }
  const sites = createPlainSites({ load, addressesOf: async (host) => addresses[host] ?? [], silentMs: 50 })
  const desktop = createMemoryDesktop()
  const guest = await desktop.capabilities.guests.claim(await desktop.windows.open({ bootValues: {} }), 'page')
  sites.watchGuest({ entry: { targetId: 'tab' }, guest } as unknown as BoundGuest)
  const portOf = async (answer: 'breaks off' | 'says nothing') => {
    const server = createServer((socket) => answer === 'breaks off' && socket.destroy()).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    return (server.address() as AddressInfo).port
  }
  const open = (address: string, isGuessed = true) => {
    if (isGuessed) sites.noteGuessed(address)
    guest.tell('started', { address: new URL(address).href })
  }
  const [breaking, silent] = [await portOf('breaks off'), await portOf('says nothing')]
  open(`https://nas.test:${breaking}/photos`)
  await vi.waitFor(() => expect(load).toHaveBeenLastCalledWith('tab', `http://nas.test:${breaking}/photos`))
  open(`https://nas.test:${silent}`)
  await vi.waitFor(() => expect(load).toHaveBeenLastCalledWith('tab', `http://nas.test:${silent}/`))

  open(`https://nas.test:${breaking}/`, false)
  await new Promise((resolve) => setTimeout(resolve, 100))
  open(`https://shop.test:${breaking}/`)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(load).toHaveBeenCalledTimes(2)
})
