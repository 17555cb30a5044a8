import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import { BRIDGE_NAME, type MainMessage, type WindowState } from '../../../src/shared/bridge-messages.ts'

/** A window as the stores behind the bridge see it. */
type BridgedWindow = {
  window: AppWindow
  /** The id under which an app window's state is kept. Other windows have none. */
  appWindowId: string | undefined
}

/**
 * The main process's side of every window's `api`. Stores register here once, before there is any window. If the desktop has to be
 * restarted, the new one is attached again.
 */
export type WindowBridge = {
  attach(desktop: Pick<Desktop, 'bridge'>): () => void
  /**
   * Handles the messages that pages send under this name, in order. If the page waits for an answer, it gets the handler's result or error.
   */
  hear(name: string, handler: (value: unknown, from: BridgedWindow) => unknown): void
  /** Like `hear`, for messages that block the page until they are answered. The handler must be synchronous. */
  answerSync(name: string, handler: (value: unknown, from: BridgedWindow) => unknown): void
  /** Adds a part to the state that a page has before its first frame. */
  provide<Part extends StatePart>(part: Part, read: (appWindowId: string | undefined) => WindowState[Part]): void
  /** Sends a message to every loaded page, or to those that `to` selects. Pages that are still loading get it with their state. */
  tell(name: string, value: unknown, to?: (window: BridgedWindow) => boolean): void
  /** Registers a function that is called when a window gets the focus. */
  onFocus(listener: () => void): void
  /** Returns the state for a window that is about to open, to be passed as the boot value `windowState`. */
  stateFor(appWindowId: string | undefined): WindowState
  /**
   * Asks the window's page to finish what it postponed. Settles when it has or when the page is gone. The caller decides how long to wait.
   */
  finish(window: AppWindow, token: string): Promise<void>
}
type StatePart = Exclude<keyof WindowState, 'told'>

const PageMessageSchema = z.object({ seq: z.int(), name: z.string(), value: z.unknown().optional(), asks: z.boolean().optional() })
const SyncAskSchema = z.object({ name: z.string(), value: z.unknown().optional() })

type Connection = BridgedWindow & { port: Port; heard: number; onGone: Set<() => void> }

export function createWindowBridge(options: {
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
        // Open the page without this part, because no store may prevent a window from opening.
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
        // A message without a handler may come from another build, or be for a room that starts later.
        if (!handler && asks) throw new Error(`Nobody answers "${name}"`)
        const answer = await handler?.(value, connection)
        if (asks) send(connection, { answers: seq, value: answer })
      } catch (error) {
        if (!asks) logger.error(`What a window sent as "${name}" failed`, error)
        else send(connection, { answers: seq, error: messageOf(error) })
      }
    })()
  }

  /** Starts to send changes to the page, beginning with what it missed since its state was collected. */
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
