import { isRecord } from '@tesselwick/shared/is-record.ts'

/** Larger than any refusal, which takes only a few lines. */
const MAX_REFUSAL_BYTES = 64 * 1024
/** For an error that doesn't name a status. */
const UNNAMED_STATUS = 500
const REPLIES = ['candidates', 'choices', 'content', 'data', 'output']

/**
 * Corrects the status of a response that claims success but contains an error or a web page. A client that reads events would find none,
 * and the reason would be lost.
 */
export async function withOwnStatus(response: Response): Promise<Response> {
  const isRead = /^(?:application\/json|text\/html)\b/i.test(response.headers.get('content-type') ?? '')
  if (!response.ok || !response.body || !isRead) return response
  const reader = response.body.getReader()
  const held: Uint8Array[] = []
  let text = ''
  let isWhole = false
  const decoder = new TextDecoder()
  // Some servers send these content types with a stream of events too, which must not be delayed here.
  while (!isWhole && text.length <= MAX_REFUSAL_BYTES && /^\s*(?:\{|$)/.test(text)) {
    // If reading fails, it will fail again for the next reader.
    const next = await reader.read().catch(() => undefined)
    if (!next) break
    isWhole = next.done
    if (next.value) held.push(next.value)
    text += decoder.decode(next.value, { stream: !next.done })
  }
  if (/^\s*</.test(text)) {
    // The body may already have failed, and isn't needed.
    await reader.cancel().catch(() => {})
    return refusalOfPage(response.url)
  }
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const next = held.shift() ?? (await reader.read()).value
        if (next) controller.enqueue(next)
        else controller.close()
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  const { headers, statusText } = response
  return new Response(body, { headers, status: (isWhole && refusalStatusIn(text)) || response.status, statusText })
}

/** A web page comes from a network that requires a sign-in, or from a server whose models are at another path. */
function refusalOfPage(url: string): Response {
  const host = URL.parse(url)?.host || 'The provider'
  const message = `${host} answered with a web page. Check the connection’s base URL, and whether your network asks you to sign in.`
  return Response.json({ error: { message, type: 'gateway_error' }, type: 'error' }, { status: 502 })
}

function refusalStatusIn(text: string): number | undefined {
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    // The client will report what is wrong with it.
    return undefined
  }
  if (!isRecord(answer) || !answer.error || REPLIES.some((name) => answer[name])) return undefined
  const { code, error } = answer
  const named = [...(isRecord(error) ? [error.status, error.code] : []), code].map(Number)
  return named.find((status) => Number.isInteger(status) && status >= 400 && status <= 599) ?? UNNAMED_STATUS
}
