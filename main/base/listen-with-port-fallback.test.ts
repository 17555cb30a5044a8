/*
 * Holds a real port on the loopback address, so the search meets the system's own bind errors.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { listenWithPortFallback } from './listen-with-port-fallback.ts'

const listen = (port: number) => createServer().listen(port, '127.0.0.1')

test('if a port is taken, the next one is used, and any other failure is reported at once', async () => {
  const taken = listen(0)
  await once(taken, 'listening')
  const basePort = (taken.address() as AddressInfo).port
  const { port, server } = await listenWithPortFallback({ basePort, listen })
  expect(port).toBeGreaterThan(basePort)
  await expect(listenWithPortFallback({ attempts: 1, basePort, listen })).rejects.toThrow(
    `No port free between ${basePort} and ${basePort}`,
  )
  // The ports to try are `basePort` and then 0, so the number passed to `listen` says nothing
  // about the result, and `port` has to come from the server's address.
  const any = await listenWithPortFallback({ attempts: 1, basePort, listen, orAny: true })
  expect(any.port).toBe((any.server.address() as AddressInfo).port)
  const tried: number[] = []
  // This address is reserved for documentation, so binding to it fails for a reason other than a
  // taken port, and no second port is tried.
  const elsewhere = (one: number) => (tried.push(one), createServer().listen(one, '192.0.2.1'))
  await expect(listenWithPortFallback({ basePort, listen: elsewhere })).rejects.toThrow('EADDRNOTAVAIL')
  expect(tried).toEqual([basePort])
  taken.close()
  server.close()
  any.server.close()
})
