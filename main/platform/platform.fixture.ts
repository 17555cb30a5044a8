/*
 * Stands in for the platform in tests: `givePlatform` replaces the services, and
 * `startLoopbackPlatform` runs an HTTP server that keeps its sessions in memory. A request is
 * recorded, then answered from the test's `answers`, else from the built-in paths in `own`, else
 * with 404. A sign-in takes two steps: `/auth-desktop/start` stores a challenge under a new token,
 * and `/auth-desktop/exchange` trades that token and the matching verifier for a session. Call
 * `close` at the end of a test to free the port.
 */
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { NO_PLATFORM, platformServices, type PlatformServices } from './services.ts'
import { AUTH_CALLBACK_PATHS } from './sign-in/callbacks.ts'

/** Provides the platform's services for a test. Returns a function that undoes it. */
export const givePlatform = (given: Partial<PlatformServices>): (() => void) => platformServices.from({ ...NO_PLATFORM, ...given }).give()

export type PlatformRequest = { method: string; path: string; query: URLSearchParams; headers: IncomingHttpHeaders; body: string }
/**
 * Without a `status`, the answer is 200. An object as `body` is sent as JSON, a string as it is.
 */
export type PlatformAnswer = { status?: number; body?: unknown; headers?: Record<string, string> }
type Answerer = (request: PlatformRequest) => PlatformAnswer | Promise<PlatformAnswer>

export type LoopbackPlatform = Awaited<ReturnType<typeof startLoopbackPlatform>>

/**
 * A platform on this computer, with one person who has an account. It signs them in like the real one, and returns the test's answer for
 * each path. Other paths aren't found.
 */
export async function startLoopbackPlatform(answers: Record<string, Answerer | PlatformAnswer> = {}) {
  const person = { id: 'user-1', name: 'Robin Reed', email: 'robin@example.com', image: '' }
  const sessions = new Set<string>()
  const requests: PlatformRequest[] = []
  /** Each works only once. */
  const comingBack = new Map<string, { challenge: string }>()

  const isSignedIn = ({ headers }: PlatformRequest) => sessions.has((headers.authorization ?? '').replace(/^Bearer /, ''))
  // Answers 401 for a session that isn't in `sessions`, which is also what makes `RPC_LINK` report
  // a refused token.
  const forSignedIn =
    (answer: Answerer): Answerer =>
    (request) =>
      isSignedIn(request) ? answer(request) : { status: 401 }
  const own: Record<string, Answerer> = {
    '/auth-desktop/start'({ query }) {
      const token = randomBytes(8).toString('hex')
      comingBack.set(token, { challenge: query.get('code_challenge') ?? '' })
      const back = new URLSearchParams({ token, state: query.get('state') ?? '' })
      return { status: 302, headers: { location: `http://127.0.0.1:${query.get('port')}${AUTH_CALLBACK_PATHS.tesselwick}?${back}` } }
    },
    '/auth-desktop/exchange'({ body }) {
      const { token, verifier } = JSON.parse(body) as { token: string; verifier: string }
      // An unknown or used token gives undefined here, which equals no digest, so the exchange
      // ends with 400.
      const challenge = comingBack.get(token)?.challenge
      comingBack.delete(token)
      // The challenge has to be the SHA-256 of the verifier in base64url. The token is already
      // deleted by now, so a wrong verifier uses it up too.
      if (challenge !== createHash('sha256').update(verifier).digest('base64url')) return { status: 400 }
      const session = `session-${randomBytes(16).toString('hex')}`
      sessions.add(session)
      return { body: { token: session, user: { email: person.email } } }
    },
    '/auth/sign-out': forSignedIn(({ headers }) => {
      sessions.delete((headers.authorization ?? '').replace(/^Bearer /, ''))
      return {}
    }),
    '/auth/web-link/create': forSignedIn(({ body }) => ({
      body: { url: `${url}/web-link/once${(JSON.parse(body) as { path: string }).path}` },
    })),
    '/users/me': forSignedIn(() => ({ body: person })),
    '/': () => ({}),
  }
  const serve = async (incoming: IncomingMessage, outgoing: ServerResponse) => {
    const chunks: Buffer[] = []
    for await (const chunk of incoming) chunks.push(chunk as Buffer)
    const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://platform')
    const request = {
      method: incoming.method ?? 'GET',
      path: pathname,
      query: searchParams,
      headers: incoming.headers,
      body: Buffer.concat(chunks).toString(),
    }
    // Recorded before the answer is chosen, so `requests` also contains those that end in a 404.
    requests.push(request)
    // The test's answers come first, so `answer('/users/me', { status: 503 })` hides the built-in
    // account.
    const answer = answers[pathname] ?? own[pathname] ?? { status: 404 }
    const { body, headers, status = 200 } = typeof answer === 'function' ? await answer(request) : answer
    // The answer's own headers come last and can replace the JSON content type.
    outgoing.writeHead(status, { ...(typeof body === 'object' && { 'content-type': 'application/json' }), ...headers })
    outgoing.end(typeof body === 'object' ? JSON.stringify(body) : (body as string | undefined))
  }
  // Port 0 lets the system choose a free port, so servers of several tests can run side by side.
  const server = createServer((incoming, outgoing) => void serve(incoming, outgoing)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  // The port is known only once the server listens. `own` can mention `url` further up because its
  // functions run when a request arrives.
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    url,
    person,
    /** The bearer tokens that are valid now. */
    sessions,
    /** All requests, in order. */
    requests,
    asked: (path: string) => requests.filter((request) => request.path === path),
    /** Sets the answer for a path: always the same, or depending on the request. */
    answer(path: string, answer: Answerer | PlatformAnswer) {
      // Changes the object that was passed in as `answers`, so tests that share one would see each
      // other's answers.
      answers[path] = answer
    },
    async close() {
      // `close` waits for open connections, and one that a client keeps alive would hold up the
      // test.
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
}
