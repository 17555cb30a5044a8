import { randomUUID } from 'node:crypto'
import { EventEmitter, on } from 'node:events'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { WebSocket } from 'ws'
import { z } from 'zod'
import { platformServices } from '../services.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { forgetRefusedToken } from '../session/forget-refused-token.ts'
import { hasToken } from '../session/session-store.ts'
import { dictationFailureOf, type DictationFailure } from './dictation-failure.ts'
import { DICTATION_SURFACE_HEADER, dictationPlace, type Dictation } from './transcribe.ts'

const SaidSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), final: z.boolean(), text: z.string() }),
  /** `limit`: the platform accepts no more of this recording. `complete`: everything that was said has been transcribed. */
  z.object({ type: z.literal('end'), reason: z.string().optional(), complete: z.boolean().default(true) }),
])
export type DictationEvent =
  | { type: 'open'; /** Identifies the stream in the requests that send audio or stop it. */ id: string }
  | z.infer<typeof SaidSchema>
  | { type: 'unavailable'; failure: DictationFailure }
  | { type: 'lost' }

const OPENS_WITHIN_MS = 10_000
const streams = new Map<string, WebSocket>()

/** Transcribes speech while the person is talking, until the stream ends or the signal aborts. Never throws. */
export async function* listenForDictation(given: Dictation): AsyncGenerator<DictationEvent, void, void> {
  if (!hasToken()) {
    yield { type: 'unavailable', failure: { kind: 'signed-out' } }
    return
  }
  let release: (() => void) | undefined
  try {
    release = await dictationPlace(given.signal)
  } catch {
    return // Canceled before it was this dictation's turn.
  }
  try {
    yield* streamDictation(given)
  } finally {
    release?.()
  }
}

/** Passes on the next piece of the recording. Pieces that come after the end are ignored. */
export function feedDictation(id: string, audio: Uint8Array) {
  const stream = streams.get(id)
  if (stream?.readyState === WebSocket.OPEN) stream.send(audio)
}
/** Call when the person presses Stop. The remaining words still arrive before the stream ends. */
export function finishDictation(id: string) {
  const stream = streams.get(id)
  if (stream?.readyState === WebSocket.OPEN) stream.send(JSON.stringify({ type: 'finish' }))
}

/** Sends the recording over a socket. The platform answers with events, one line of JSON each. */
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
  // Buffered from the start, so that events aren't lost while the window handles an earlier one.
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
  // Every error is followed by `close`, which is handled.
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
