import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import { BRIDGE_NAME, type MainMessage, type WindowState } from '../../../src/shared/bridge-messages.ts'

/** A window as the stores behind the bridge know it. */
type BridgedWindow = {
  window: AppWindow
  /** Under which an app window's own kept state lies; other windows have none. */
  appWindowId: string | undefined
}

/**
 * The main process's side of every window's `api`. Stores register here once, before there is any window; a desktop that had
 * to be started again is attached anew.
 */
export type WindowBridge = {
  attach(desktop: Pick<Desktop, 'bridge'>): () => void
  /** Takes what pages send under this name, one after another as they sent it; what it answers or throws goes to a page that waits. */
  hear(name: string, handler: (value: unknown, from: BridgedWindow) => unknown): void
  /** The same for what a page stands still for. It must answer at once. */
  answerSync(name: string, handler: (value: unknown, from: BridgedWindow) => unknown): void
  /** Adds a part to what a page knows before its first frame. */
  provide<Part extends StatePart>(part: Part, read: (appWindowId: string | undefined) => WindowState[Part]): void
  /** Tells every page that has loaded, or those that `to` picks. Pages that still load find it in their state. */
  tell(name: string, value: unknown, to?: (window: BridgedWindow) => boolean): void
  /** Calls back whenever one of the windows gets the focus. */
  onFocus(listener: () => void): void
  /** For the boot values of a window that is about to open, under `windowState`. */
  stateFor(appWindowId: string | undefined): WindowState
  /** Has the window's page finish what it put off. Settles when it has, or is gone; for how long to wait is the caller's to say. */
  finish(window: AppWindow, token: string): Promise<void>
}
type StatePart = Exclude<keyof WindowState, 'told'>

const PageMessageSchema = z.object({ seq: z.int(), name: z.string(), value: z.unknown().optional(), asks: z.boolean().optional() })
const SyncAskSchema = z.object({ name: z.string(), value: z.unknown().optional() })

type Connection = BridgedWindow & { port: Port; heard: number; onGone: Set<() => void> }

export function createWindowBridge(options: {
  /** None for a window that is no app window. */
  appWindowIdOf: (window: AppWindow) => string | undefined
  logger: Pick<Logger, 'error' | 'warn'>
}): WindowBridge {
  const { appWindowIdOf, logger } = options
  const handlers = new Map<string, (value: unknown, from: BridgedWindow) => unknown>()
  const syncHandlers = new Map<string, (value: unknown, from: BridgedWindow) => unknown>()
  const parts = new Map<StatePart, (appWindowId: string | undefined) => unknown>()
  const connections = new Set<Connection>()
  const finishing = new Map<string, () => void>()
  const focusListeners = new Set<() => void>()
  let told = 0

  function stateFor(appWindowId: string | undefined): WindowState {
    const state: WindowState = { told }
    for (const [part, read] of parts) {
      try {
        Object.assign(state, { [part]: read(appWindowId) })
      } catch (error) {
        // The page goes without it: no store may keep a window from opening.
        logger.error(`A window opens without its ${part}`, error)
      }
    }
    return state
  }
  const send = ({ port }: Connection, message: MainMessage) => port.send(JSON.stringify(message))

  function connect(window: AppWindow, port: Port) {
    const connection: Connection = { window, appWindowId: appWindowIdOf(window), port, heard: 0, onGone: new Set() }
    port.addEventListener('message', ({ data }) => hearPage(connection, data))
    const stopFocus = window.on('focus', () => focusListeners.forEach((listener) => listener()))
    port.addEventListener('close', () => {
      stopFocus()
      connections.delete(connection)
      for (const gone of connection.onGone) gone()
    })
  }

  function hearPage(connection: Connection, data: unknown) {
    const message = PageMessageSchema.safeParse(parsed(data))
    if (!message.success) return logger.warn('A window sent what is no message')
    const { seq, name, value, asks = false } = message.data
    connection.heard = seq
    if (name === 'listen') return listen(connection, value)
    const handler = handlers.get(name)
    void (async () => {
      try {
        // Reports that nothing listens for are for other builds or later rooms.
        if (!handler && asks) throw new Error(`Nobody answers "${name}"`)
        const answer = await handler?.(value, connection)
        if (asks) send(connection, { answers: seq, value: answer })
      } catch (error) {
        if (!asks) logger.error(`What a window sent as "${name}" failed`, error)
        // Only the sentence leaves this process.
        else send(connection, { answers: seq, error: messageOf(error) })
      }
    })()
  }

  /** The page hears changes from here on. What it missed since its state was gathered comes first. */
  function listen(connection: Connection, since: unknown) {
    connections.add(connection)
    if (since !== told) send(connection, { name: 'state', value: stateFor(connection.appWindowId), heard: connection.heard })
  }

  handlers.set('finished', (token) => finishing.get(String(token))?.())
  syncHandlers.set('state', (_, { appWindowId }) => stateFor(appWindowId))

  return {
    attach({ bridge }) {
      const stops = [
        bridge.onPort(connect, BRIDGE_NAME),
        bridge.answerSync(BRIDGE_NAME, (ask, window) => {
          const { name, value } = SyncAskSchema.parse(ask)
          const handler = syncHandlers.get(name)
          if (!handler) throw new Error(`Nobody answers "${name}"`)
          return handler(value, { window, appWindowId: appWindowIdOf(window) })
        }),
      ]
      return () => stops.forEach((stop) => stop())
    },
    hear: (name, handler) => void handlers.set(name, handler),
    answerSync: (name, handler) => void syncHandlers.set(name, handler),
    provide: (part, read) => void parts.set(part, read),
    tell(name, value, to = () => true) {
      told++
      for (const connection of connections) if (to(connection)) send(connection, { name, value, heard: connection.heard })
    },
    onFocus: (listener) => void focusListeners.add(listener),
    stateFor,
    async finish(window, token) {
      const connection = Array.from(connections).find((each) => each.window.id === window.id)
      if (!connection) return
      const { promise, resolve } = Promise.withResolvers<void>()
      const key = `${token} ${window.id}`
      finishing.set(key, resolve)
      connection.onGone.add(resolve)
      send(connection, { name: 'finish', value: key, heard: connection.heard })
      await promise
      finishing.delete(key)
      connection.onGone.delete(resolve)
    },
  }
}

function parsed(data: unknown): unknown {
  try {
    return JSON.parse(typeof data === 'string' ? data : Buffer.from(data as ArrayBuffer).toString())
  } catch {
    return undefined
  }
}
