import { randomUUID } from 'node:crypto'
import { EventEmitter, on } from 'node:events'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { WebSocket } from 'ws'
import { z } from 'zod'
import { platformServices } from '../from-above.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { forgetRefusedToken } from '../session/forget-refused-token.ts'
import { hasToken } from '../session/session-store.ts'
import { dictationFailureOf, type DictationFailure } from './dictation-failure.ts'
import { DICTATION_SURFACE_HEADER, dictationPlace, type Dictation } from './transcribe.ts'

const SaidSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), final: z.boolean(), text: z.string() }),
  /** `limit`: the platform takes no more of this recording. `complete`: all that was said is in the texts. */
  z.object({ type: z.literal('end'), reason: z.string().optional(), complete: z.boolean().default(true) }),
])
export type DictationEvent =
  | { type: 'open'; /** Audio and Stop name the stream by it. */ id: string }
  | z.infer<typeof SaidSchema>
  | { type: 'unavailable'; failure: DictationFailure }
  | { type: 'lost' }

const OPENS_WITHIN_MS = 10_000
const streams = new Map<string, WebSocket>()

/** Hears words while the person still speaks, until the stream ends or the signal aborts. It never throws. */
export async function* listenForDictation(given: Dictation): AsyncGenerator<DictationEvent, void, void> {
  if (!hasToken()) {
    yield { type: 'unavailable', failure: { kind: 'signed-out' } }
    return
  }
  let release: (() => void) | undefined
  try {
    release = await dictationPlace(given.signal)
  } catch {
    return // Given up before its turn came.
  }
  try {
    yield* streamDictation(given)
  } finally {
    release?.()
  }
}

/** The next piece of the recording. One that comes after the end is of no use. */
export function feedDictation(id: string, audio: Uint8Array) {
  const stream = streams.get(id)
  if (stream?.readyState === WebSocket.OPEN) stream.send(audio)
}
/** The person pressed Stop: what is still on its way comes, and then the end. */
export function finishDictation(id: string) {
  const stream = streams.get(id)
  if (stream?.readyState === WebSocket.OPEN) stream.send(JSON.stringify({ type: 'finish' }))
}

/** The platform takes the recording's bytes over a socket, and answers with its events, a line of JSON each. */
async function* streamDictation({ language, signal, surface }: Dictation): AsyncGenerator<DictationEvent, void, void> {
  const headers = getPlatformApiHeaders()
  const address = `${platformServices().apiBaseUrl().replace(/^http/, 'ws')}/dictation/live`
  const socket = new WebSocket(language ? `${address}?${new URLSearchParams({ language })}` : address, {
    headers: { ...headers, [DICTATION_SURFACE_HEADER]: surface },
    handshakeTimeout: OPENS_WITHIN_MS,
  })
  const id = randomUUID()
  const ended = new AbortController()
  const close = () => {
    ended.abort()
    socket.terminate()
  }
  let isOpen = false
  // Listened to from the start: what comes while the window takes an event in must not be lost.
  const told = new EventEmitter()
  const events = on(told, 'event', { signal: ended.signal }) as AsyncIterableIterator<[DictationEvent | null]>
  const tell = (event: DictationEvent | null) => told.emit('event', event)
  socket.on('open', () => {
    isOpen = true
    streams.set(id, socket)
    tell({ type: 'open', id })
  })
  socket.on('unexpected-response', (_request, answer) => {
    const status = answer.statusCode ?? 0
    answer.resume()
    if (status === 401) forgetRefusedToken(headers.authorization)
    tell({ type: 'unavailable', failure: dictationFailureOf(status, '') })
    tell(null)
  })
  socket.on('message', (data) => {
    const said = SaidSchema.safeParse(Buffer.isBuffer(data) ? jsonOf(data.toString()) : undefined)
    if (said.success) tell(said.data)
    if (said.data?.type === 'end') tell(null)
  })
  // Every error is followed by the close.
  socket.on('error', () => {})
  socket.on('close', () => {
    tell(isOpen ? { type: 'lost' } : { type: 'unavailable', failure: { kind: 'connection' } })
    tell(null)
  })
  signal?.addEventListener('abort', close, { once: true })
  if (signal?.aborted) close()
  try {
    for await (const [event] of events) {
      if (!event) return
      yield event
    }
  } catch (error) {
    if (!ended.signal.aborted) throw error
  } finally {
    signal?.removeEventListener('abort', close)
    streams.delete(id)
    close()
  }
}
