import type { FetchLike, OAuthClientProvider } from '@modelcontextprotocol/client'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { fetchAtAnyPace } from '../../providers/proxy/fetch-at-any-pace.ts'
import { checkAppUrl } from './check-app-url.ts'
import { describeMcpFailure } from './failures.ts'

type Answer = { body: ArrayBuffer; headers: Headers; status: number; statusText: string }

/** Those who ask within it hold the old token still: the answer that replaced it is theirs too. */
const REFRESH_REUSE_MS = 30_000
const REFRESH_TIMEOUT_MS = 60_000
const refreshes = new Map<string, Promise<Answer>>()

/**
 * The fetch of every request to an app's server and to whoever signs people in to it. Where a server takes each refresh token once, two
 * calls that use theirs at the same time would lose the sign-in: they share one request.
 */
export const fetchForMcp: FetchLike = async (url, init) => {
  const key = refreshKey(url, init)
  // Some tools work for minutes before they say a word. Whoever hands in a signal ends the wait itself.
  if (key === undefined) return init?.signal ? fetchAtAnyPace(url, init) : fetch(url, init)
  const { body, headers, status, statusText } = await untilAborted(refreshes.get(key) ?? refresh(key, url, init), init?.signal)
  return new Response(body.slice(0), { headers, status, statusText })
}

/** The same for one server: what it names itself is followed only where a stranger's word may lead. */
export const fetchNamedBy =
  (server: string | URL): FetchLike =>
  async (url, init) => {
    const refusal = checkAppUrl(url, server)
    if (refusal) throw new Error(refusal)
    if (listensOnly(init)) return new Response(null, { status: 405 })
    return refreshKey(url, init) === undefined ? bounded(await fetchForMcp(url, init)) : refreshOrWord(url, init)
  }

/**
 * Whether it is the request by which the library would hear what a server says unasked. Connections live for one piece of work, and with a
 * sign-in missing, this request would begin a second one beside that of the work.
 */
function listensOnly({ headers, method }: RequestInit = {}): boolean {
  const sent = new Headers(headers)
  return method === 'GET' && sent.get('accept') === 'text/event-stream' && !sent.has('last-event-id')
}

/**
 * The same for one connection with a sign-in. One that was refused with the token from before is handed what another call has fetched
 * meanwhile: a refresh of its own could end that call's token.
 */
export function fetchSignedIn(server: string | URL, provider: Pick<OAuthClientProvider, 'tokens'>): FetchLike {
  const ask = fetchNamedBy(server)
  let refused: string | undefined
  return async (url, init) => {
    const tokens = refused !== undefined && refreshKey(url, init) !== undefined ? await provider.tokens() : undefined
    if (tokens && `Bearer ${tokens.access_token}` !== refused) return Response.json(tokens)
    const response = await ask(url, init)
    if (response.status === 401) refused = new Headers(init?.headers).get('authorization') ?? undefined
    return response
  }
}

/** The library takes in whatever a server answers, and a tool may answer with pictures. */
export const MAX_ANSWER_BYTES = 20_000_000
export const TOO_LONG = `The server answered with more than ${MAX_ANSWER_BYTES / 1_000_000} MB.`

function bounded({ body, headers, status, statusText }: Response): Response {
  let room = MAX_ANSWER_BYTES
  const counted = body?.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        room -= chunk.length
        if (room < 0) throw new Error(TOO_LONG)
        controller.enqueue(chunk)
      },
    }),
  )
  return new Response(counted ?? null, { headers, status, statusText })
}

/** By this code of the protocol's the library tells a server that could not refresh just now from a lost sign-in. */
export const REFRESH_FAILED = 'temporarily_unavailable'

/** The library would begin a new sign-in where a refresh met a server that is down. */
async function refreshOrWord(...[url, init]: Parameters<FetchLike>): Promise<Response> {
  const failed = (why: string) => Response.json({ error: REFRESH_FAILED, error_description: why }, { status: 400 })
  try {
    const response = await fetchForMcp(url, init)
    return response.status < 500 ? response : failed(`HTTP ${response.status}`)
  } catch (error) {
    return failed(describeMcpFailure(error))
  }
}

function refresh(key: string, ...[url, init]: Parameters<FetchLike>): Promise<Answer> {
  // Whoever asked first may give up; the others still wait.
  const answer = fetch(url, { ...init, signal: AbortSignal.timeout(REFRESH_TIMEOUT_MS) }).then(async (response) => ({
    body: await response.arrayBuffer(),
    headers: withoutEncoding(response.headers),
    status: response.status,
    statusText: response.statusText,
  }))
  refreshes.set(key, answer)
  const forget = () => {
    if (refreshes.get(key) === answer) refreshes.delete(key)
  }
  answer.then(({ status }) => (status >= 200 && status < 300 ? setTimeout(forget, REFRESH_REUSE_MS).unref() : forget()), forget)
  return answer
}

/** The body has been unpacked. */
function withoutEncoding(headers: Headers) {
  const left = new Headers(headers)
  for (const name of ['content-encoding', 'content-length', 'transfer-encoding']) left.delete(name)
  return left
}

/** What tells one refresh of a sign-in from another; nothing for every other request. */
function refreshKey(...[url, init]: Parameters<FetchLike>): string | undefined {
  if (init?.method?.toUpperCase() !== 'POST') return undefined
  const { body } = init
  if (typeof body !== 'string' && !(body instanceof URLSearchParams)) return undefined
  const form = new URLSearchParams(body)
  const token = form.get('refresh_token')
  return form.get('grant_type') === 'refresh_token' && token ? `${String(url)}\n${token}` : undefined
}
