/*
 * Tests two separate helpers: one that finds a free port, tried with real sockets, and one that
 * reports events a state machine didn't handle, tried with a real actor.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { createMachine, createActor } from 'xstate'
import { listenWithPortFallback } from '../../base/listen-with-port-fallback.ts'
import { logUnhandledEvent } from './log-unhandled-event.ts'

/**
 * Returns before the port is bound. Success or failure arrives later as an event, which is why the
 * test waits for `listening` below.
 */
const listen = (port: number) => createServer().listen(port, '127.0.0.1')

test('if a port is taken, the next one is used, and any other failure is reported at once', async () => {
  const taken = listen(0)
  await once(taken, 'listening')
  const basePort = (taken.address() as AddressInfo).port
  const { port, server } = await listenWithPortFallback({ basePort, listen })
  expect(port).toBeGreaterThan(basePort)
  // One attempt covers only the taken port, so the range in the message starts and ends with it.
  await expect(listenWithPortFallback({ attempts: 1, basePort, listen })).rejects.toThrow(
    `No port free between ${basePort} and ${basePort}`,
  )
  const any = await listenWithPortFallback({ attempts: 1, basePort, listen, orAny: true })
  expect(any.port).toBe((any.server.address() as AddressInfo).port)
  const tried: number[] = []
  // This address is reserved for documentation, so binding fails for a reason other than a taken
  // port. The single entry in `tried` shows that no further port was attempted.
  const elsewhere = (one: number) => (tried.push(one), createServer().listen(one, '192.0.2.1'))
  await expect(listenWithPortFallback({ basePort, listen: elsewhere })).rejects.toThrow('EADDRNOTAVAIL')
  expect(tried).toEqual([basePort])
  taken.close()
  server.close()
  any.server.close()
})

test('an event without an answer is reported with the machine and its state', () => {
  const reports: unknown[] = []
  const captureException = (error: unknown, context?: object) => reports.push([String(error), context])
  const machine = createMachine({ id: 'session', initial: 'idle', states: { idle: {} } })
  const self = createActor(machine).start()
  // The actor's own `xstate.init` goes in first and must leave no report.
  for (const type of ['xstate.init', 'addMessage']) logUnhandledEvent({ captureException, event: { type }, self })
  expect(reports).toEqual([
    [
      "Error: Unhandled event 'addMessage' in state machine 'session'",
      { data: { event: 'addMessage', machine: 'session', state: 'idle' } },
    ],
  ])
})
