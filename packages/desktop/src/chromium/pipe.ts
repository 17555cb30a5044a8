import type { Readable, Writable } from 'node:stream'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One end of the DevTools protocol: the browser itself, or one page of it. */
export type Session = {
  /** Rejects with the browser's reason, or if the browser or the page ends first. */
  send<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): Promise<Commands[Method]['returnType']>
  /** Sends without waiting, for commands that may fail because the page is on its way out. */
  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): void
  /** Like `send`, for commands whose names are only known at run time. */
  sendAny(method: string, params: object): Promise<unknown>
  /** What a listener throws is logged, and doesn't stop the others. */
  on<Event extends keyof Events>(event: Event, listener: (params: Events[Event][0]) => void): () => void
  onAny(listener: (event: string, params: unknown) => void): () => void
}

export type Pipe = {
  browser: Session
  /** False once the browser has ended. */
  isOpen: () => boolean
  hasSpoken: () => boolean
  session: (id: string) => Session
  /** Ends a session whose page is gone, and rejects its open calls. */
  end: (id: string) => void
}

type Message = {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string; data?: string }
  sessionId?: string
}
type Waiting = { method: string; session: string | undefined; resolve(value: unknown): void; reject(error: Error): void }

/** Speaks the protocol of `--remote-debugging-pipe`: JSON messages that end in a zero byte. */
export function createPipe(toBrowser: Writable, fromBrowser: Readable, logger: Pick<Logger, 'error'>): Pipe {
  const waiting = new Map<number, Waiting>()
  const sessions = new Map<string | undefined, Session & { hear(event: string, params: unknown): void }>()
  const begun: Buffer[] = []
  let lastId = 0
  let isOpen = true
  let hasSpoken = false

  function createSession(id: string | undefined) {
    const listeners = new Set<(event: string, params: unknown) => void>()
    const sendAny = (method: string, params: object = {}) =>
      new Promise<unknown>((resolve, reject) => {
        if (!isOpen) return reject(new Error(`${method}: the browser has ended`))
        waiting.set(++lastId, { method, session: id, resolve, reject })
        toBrowser.write(`${JSON.stringify({ id: lastId, method, params, sessionId: id })}\0`)
      })
    const onAny = (listener: (event: string, params: unknown) => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }
    return {
      send: sendAny as Session['send'],
      tell: ((method: string, params?: object) => void sendAny(method, params).catch(() => {})) as Session['tell'],
      sendAny,
      onAny,
      on: ((event: string, listener: (params: unknown) => void) =>
        onAny((name, params) => {
          if (name === event) listener(params)
        })) as Session['on'],
      hear(event: string, params: unknown) {
        for (const listener of Array.from(listeners)) {
          try {
            listener(event, params)
          } catch (error) {
            logger.error(`A listener of the browser's "${event}" failed`, error)
          }
        }
      },
    }
  }

  function session(id: string | undefined) {
    const known = sessions.get(id) ?? createSession(id)
    sessions.set(id, known)
    return known
  }

  function take(text: string) {
    const message = JSON.parse(text) as Message
    if (message.id === undefined) {
      // A crashed page never answers its open calls.
      if (message.method === 'Inspector.targetCrashed') rejectWaiting('the page has crashed', (one) => one.session === message.sessionId)
      if (message.method) sessions.get(message.sessionId)?.hear(message.method, message.params)
      return
    }
    const asked = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) asked?.reject(new Error(`${asked.method}: ${message.error.message} ${message.error.data ?? ''}`.trim()))
    else asked?.resolve(message.result)
  }

  function rejectWaiting(reason: string, fits: (one: Waiting) => boolean) {
    for (const [id, one] of waiting) {
      if (!fits(one)) continue
      waiting.delete(id)
      one.reject(new Error(`${one.method}: ${reason}`))
    }
  }

  fromBrowser.on('data', (chunk: Buffer) => {
    hasSpoken = true
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      begun.push(chunk.subarray(start, end))
      const text = Buffer.concat(begun.splice(0)).toString()
      start = end + 1
      take(text)
    }
    if (start < chunk.length) begun.push(chunk.subarray(start))
  })
  const close = () => {
    isOpen = false
    rejectWaiting('the browser has ended', () => true)
  }
  fromBrowser.on('close', close)
  // When the browser dies, both pipes fail. "close" reports it.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', close)

  return {
    browser: session(undefined),
    isOpen: () => isOpen,
    hasSpoken: () => hasSpoken,
    session,
    end(id) {
      sessions.delete(id)
      rejectWaiting('the page is gone', (one) => one.session === id)
    },
  }
}
