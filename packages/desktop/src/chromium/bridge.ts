import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { json } from 'node:stream/consumers'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { WebSocketServer, type WebSocket } from 'ws'
import { LINK_NAME } from '../page/link.ts'
import type { Bridge, Port, PortData } from '../types/bridge.ts'
import type { AppWindow } from '../types/windows.ts'
import type { OwnWindow } from './app-window.ts'
import { decodePath } from './interface-files.ts'
import { keepHandlers } from '../last-handler.ts'

/** The largest message that a page may send: a big pasted picture or document. */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024

type BridgeRoom = {
  bridge: Bridge
  /** Answers a page's request for `<what>/<window>/<more>`. */
  answer(what: string, rest: string, request: IncomingMessage, response: ServerResponse): Promise<void>
  openSocket: (rest: string, request: IncomingMessage, socket: Duplex, head: Buffer) => void
  stop(): void
}

export function createBridge(windowOf: (id: string) => OwnWindow | undefined, logger: Logger): BridgeRoom {
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: MAX_MESSAGE_BYTES })
  const ports = createPublisher<Record<string, { window: AppWindow; port: Port }>>((error) =>
    logger.error('A new port was not taken', error),
  )
  const handlers = keepHandlers<(value: unknown, window: AppWindow) => unknown>()

  async function answerOf(what: string, window: OwnWindow, more: string, request: IncomingMessage): Promise<unknown> {
    if (what === 'boot') return window.bootValues()
    if (what === 'file-path') return pathOfFile(window, Number(more))
    const handler = handlers.get(decodeURIComponent(more))
    if (!handler) throw new Error(`Nobody answers the ask "${decodeURIComponent(more)}"`)
    return handler(await json(request), window)
  }

  return {
    bridge: {
      onPort: (listener, name = '') => ports.subscribe(name, ({ window, port }) => listener(window, port)),
      answerSync: handlers.set,
    },
    async answer(what, rest, request, response) {
      const [, id = '', more = ''] = /^([^/]*)\/?(.*)$/.exec(rest) ?? []
      const window = windowOf(id)
      if (!window) return void response.writeHead(404).end()
      try {
        const text = JSON.stringify((await answerOf(what, window, more, request)) ?? null)
        response.writeHead(200, { 'content-type': 'application/json' }).end(text)
      } catch (error) {
        logger.error(`A page's ask "${more || what}" failed`, error)
        // The page's own error says the same. No stack leaves this process.
        response.writeHead(500, { 'content-type': 'application/json' }).end(JSON.stringify(messageOf(error)))
      }
    },
    openSocket(rest, request, socket, head) {
      const [id, name = ''] = rest.split('/', 2)
      const window = windowOf(id)
      const wanted = decodePath(name)
      if (!window || wanted === undefined) return void socket.destroy()
      sockets.handleUpgrade(request, socket, head, (port) => ports.publish(wanted, { window, port: portOn(port, logger) }))
    },
    stop() {
      for (const port of sockets.clients) port.terminate()
      sockets.close()
    },
  }
}

/** Logs what a listener throws, so that the other listeners still run. */
function portOn(socket: WebSocket, logger: Logger): Port {
  const news = createPublisher<{ message: { data: PortData }; close: void }>((error, name) =>
    logger.error(`A listener of a page's "${name}" failed`, error),
  )
  socket.addEventListener('message', ({ data }) => news.publish('message', { data }))
  socket.addEventListener('close', () => news.publish('close', undefined))
  // A page that went away breaks its socket; "close" follows.
  socket.on('error', (error) => logger.debug('A page broke its socket', error))
  return {
    send: (data) => socket.send(data),
    addEventListener: (name: 'message' | 'close', listener: (event: never) => void) =>
      void news.subscribe(name, listener as (event: unknown) => void),
    close: () => socket.close(),
    get bufferedAmount() {
      return socket.bufferedAmount
    },
  }
}

/** Asks the browser for the path of a file that the person dropped, pasted or chose in the page. */
async function pathOfFile(window: OwnWindow, index: number): Promise<string | undefined> {
  const { result } = await window.session.send('Runtime.evaluate', { expression: `${LINK_NAME}.files.get(${index})` })
  if (!result.objectId) return undefined
  const { path } = await window.session.send('DOM.getFileInfo', { objectId: result.objectId })
  window.session.tell('Runtime.releaseObject', { objectId: result.objectId })
  return path || undefined
}
