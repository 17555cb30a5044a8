import type { MinimalWebsocket } from '@orpc/server/websocket'
import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import { takenIn } from '../../../src/shared/port-pace.ts'

/**
 * How many unconfirmed messages a page may have before its streams wait. Must exceed the number that a page receives before it confirms
 * them.
 */
export const MOST_ON_THE_WAY = 64

/**
 * Wraps a window's port so that `send` settles only once the page keeps up. Streams read on only then, so a page that was frozen gets the
 * current state and no backlog. Messages are still sent at once. Pages that never confirm anything are not waited for.
 */
export function pacedPort(port: Port): MinimalWebsocket {
  let isOpen = true
  let sent = 0
  let taken: number | undefined
  let news = Promise.withResolvers<void>()
  const wake = () => {
    news.resolve()
    news = Promise.withResolvers()
  }
  const keptUp = async () => {
    while (isOpen && taken !== undefined && sent - taken >= MOST_ON_THE_WAY) await news.promise
  }
  port.addEventListener('close', () => {
    isOpen = false
    wake()
  })
  return {
    addEventListener(name: 'message' | 'close', listener: (event?: unknown) => void) {
      if (name === 'close') return port.addEventListener('close', () => listener())
      port.addEventListener('message', (event) => {
        const count = takenIn(event.data)
        if (count === undefined) return listener(event)
        taken = count
        wake()
      })
    },
    send(data: Parameters<Port['send']>[0]): unknown {
      port.send(data)
      sent++
      return keptUp()
    },
  } as MinimalWebsocket
}
