import type { MinimalWebsocket } from '@orpc/server/websocket'
import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import { takenIn } from '../../../src/shared/port-pace.ts'

/** How many messages may be on their way to a page before its streams wait; more than the page leaves untold. */
export const MOST_ON_THE_WAY = 64

/**
 * A window's port on which `send` settles once the page keeps up. Streams are read on only then: a page that stood still gets what
 * is true by now, and no backlog. Answers are sent at once all the same. A page that never tells what it took is never waited for.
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
