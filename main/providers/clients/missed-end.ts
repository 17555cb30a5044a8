import { changeLines } from './change-lines.ts'
import { ENDED_EARLY } from './readable-replies.ts'

/** Adds an error event to a reply that ends early without a network error. Vercel's client would take it for complete. */
export function withMissedEnd(send: typeof fetch = fetch): typeof fetch {
  return async (input, init) => {
    const response = await send(input, init)
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
    return isStream && response.body ? new Response(response.body.pipeThrough(toldEnd()), response) : response
  }
}

function toldEnd(): TransformStream<Uint8Array, Uint8Array> {
  let hasEnded = false
  const watch = (line: string, isOpen: boolean) => {
    hasEnded ||= /"type"\s*:\s*"(?:error|finish)"/.test(line)
    return isOpen && !hasEnded ? '' : line
  }
  return changeLines(watch, () => (hasEnded ? '' : `\n\ndata: ${JSON.stringify({ type: 'error', ...ENDED_EARLY })}\n\n`))
}
