import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { DictationEvent } from '../../../../../../main/platform/dictation/live-dictation.ts'

/** The service that transcribes while the person speaks. */
export type LiveService = {
  listen: (signal: AbortSignal) => Promise<AsyncIterable<DictationEvent>>
  feed: (id: string, audio: Blob) => Promise<unknown>
  finish: (id: string) => Promise<unknown>
}
/** `settled` text is final, `interim` text may still change. `lost` means that the connection broke after it had opened. */
export type LiveView = { status: 'connecting' | 'live' | 'unavailable' | 'lost'; settled: string; interim: string }
type LiveEnd = Extract<DictationEvent, { type: 'end' }>

type LiveStreamServices = LiveService & {
  onChange: (view: LiveView) => void
  /** Called when the service accepts no more of this recording. */
  onLimit: () => void
  onSignedOut: () => void
}
export type LiveStream = ReturnType<typeof openLiveStream>

/** The last words usually arrive within a moment. After this long, they count as lost. */
const FINISHED_WITHIN_MS = 15_000

/**
 * Streams a recording to the service while it is being made. It never throws, because the whole recording can still be transcribed without
 * it.
 */
export function openLiveStream({ feed, finish, listen, onChange, onLimit, onSignedOut }: LiveStreamServices) {
  const abort = new AbortController()
  const closed = Promise.withResolvers<void>()
  let end: LiveEnd | undefined
  const finals: string[] = []
  let status: LiveView['status'] = 'connecting'
  let interim = ''
  let id: string | undefined
  /** Recorded before the stream has opened. */
  let pending: Blob[] = []
  let sending: Promise<unknown> = Promise.resolve()
  let isFinishing = false

  const words = () => finals.join(' ')
  const pass = (opened: string, chunk: Blob) => {
    // Chunks are sent in order. Errors are ignored, because the stream's events tell when it is lost.
    sending = sending.then(() => feed(opened, chunk)).catch(() => {})
  }
  const apply = (event: DictationEvent) => {
    switch (event.type) {
      case 'open':
        status = 'live'
        id = event.id
        for (const chunk of pending) pass(id, chunk)
        pending = []
        break
      case 'text':
        interim = event.final ? '' : event.text.trim()
        if (event.final && event.text.trim()) finals.push(event.text.trim())
        break
      case 'end':
        // If the stream ends unasked, later words would be missing from its text, so it counts as lost.
        if (isFinishing || event.reason === 'limit') end = event
        else status = 'lost'
        if (event.reason === 'limit') onLimit()
        break
      case 'unavailable':
        status = 'unavailable'
        if (event.failure.kind === 'signed-out') onSignedOut()
        break
      case 'lost':
        status = 'lost'
    }
  }
  const follow = async () => {
    try {
      for await (const event of await listen(abort.signal)) {
        if (abort.signal.aborted) return
        apply(event)
        onChange(view())
      }
    } catch {
      // Treat an error like a stream that ends without saying so.
    }
    closed.resolve()
    if (end || abort.signal.aborted) return
    if (status === 'connecting') status = 'unavailable'
    if (status === 'live') status = 'lost'
    onChange(view())
  }
  const view = (): LiveView => ({ status, settled: words(), interim })
  void follow()

  return {
    view,
    words,
    send(chunk: Blob) {
      if (id !== undefined && status === 'live') pass(id, chunk)
      else if (status === 'connecting') pending.push(chunk)
    },
    /** Says that the recording is over. Resolves to the stream's end, or to undefined if it broke off. */
    async finish(): Promise<LiveEnd | undefined> {
      isFinishing = true
      const told = async () => {
        await sending
        if (id !== undefined && !end) await finish(id)
        await closed.promise
        return end
      }
      return settledWithin(told(), FINISHED_WITHIN_MS)
    },
    close: () => abort.abort(),
  }
}
