import { PlatformRefusalBodySchema, type PlatformRefusal } from '@tesselwick/ai-gateway/lib/platform-refusal.ts'
import { readText } from '../../base/files/read-text.ts'

const MAX_REFUSAL_BYTES = 64 * 1024

/** Reads from a copy of a failed response why the platform refused the request. Undefined if the error is a provider's own. */
export async function readPlatformRefusal(copy: Response, path: string): Promise<PlatformRefusal | undefined> {
  let body: unknown
  try {
    body = JSON.parse(await readText(copy, MAX_REFUSAL_BYTES))
  } catch {
    return undefined
  }
  const refusal = PlatformRefusalBodySchema.safeParse(body)
  if (!refusal.success) return undefined
  const { code, message, ...details } = refusal.data.error
  const retryAfterSeconds = Number(copy.headers.get('retry-after') ?? 0)
  const mayRetry = Number.isFinite(retryAfterSeconds) && retryAfterSeconds > 0
  return { at: Date.now(), code, details, message, path, ...(mayRetry && { retryAfterSeconds }), status: copy.status }
}

/** Returns the same response and calls `release` once: when the body ends, fails or is abandoned, or the client disconnects. */
export function releaseWhenBodyEnds(response: Response, release: () => void, signal: AbortSignal): Response {
  let isReleased = false
  const releaseOnce = () => {
    if (isReleased) return
    isReleased = true
    signal.removeEventListener('abort', releaseOnce)
    release()
  }
  const reader = response.body?.getReader()
  if (!reader || signal.aborted) releaseOnce()
  else signal.addEventListener('abort', releaseOnce)
  if (!reader) return response

  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (!done) return controller.enqueue(value)
        releaseOnce()
        controller.close()
      } catch (error) {
        releaseOnce()
        controller.error(error)
      }
    },
    cancel(reason) {
      releaseOnce()
      return reader.cancel(reason)
    },
  })
  return new Response(body, { status: response.status, statusText: response.statusText, headers: response.headers })
}
