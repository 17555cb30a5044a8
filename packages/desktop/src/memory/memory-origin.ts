/*
 * Serves an app's request handlers without a server. `addressOf` packs host and path into an
 * address, and `fetch` takes it apart again, finds the handler kept for that host and turns its
 * answer into status, headers and one buffer. Answers with a `read` function go through the range
 * logic, others are passed on as they are.
 */
import { buffer } from 'node:stream/consumers'
import type { Origin, OriginAnswer, OriginHandler, OriginRequest } from '../types/origin.ts'
import { keepHandlers } from '../last-handler.ts'

export type MemoryOrigin = Origin & {
  /** Sends a request like a page's `fetch`, to an address from `addressOf`. Ranges are answered as the app's server does. */
  fetch(
    address: string,
    request?: Partial<Pick<OriginRequest, 'method' | 'headers' | 'signal'>> & { body?: string | Uint8Array },
  ): Promise<Fetched>
}
type Fetched = { status: number; headers: Record<string, string>; body: Buffer }

const BASE = 'https://files.localhost/memory/at/'

export function createMemoryOrigin(): MemoryOrigin {
  const handlers = keepHandlers<OriginHandler>()
  return {
    handle: handlers.set,
    // This desktop's pages run no scripts, so there is nobody to keep the secret from.
    handleOpen(host, handler) {
      return this.handle(host, handler)
    },
    // Encodes piece by piece so that the slashes survive: host `app` and path `a/b c` end in
    // `app/a/b%20c`.
    addressOf: (host, path) => BASE + [host, ...path.split('/')].map(encodeURIComponent).join('/'),
    async fetch(address, { method = 'GET', headers = {}, body = '', signal = new AbortController().signal } = {}) {
      // From `app/a/b%20c?x=1#top` this takes `app`, `a/b%20c` and `?x=1`. The path has no leading
      // slash and the fragment is dropped.
      const [, host = '', path = '', search = ''] = /^([^/?]*)\/?([^?#]*)(\??[^#]*)/.exec(address.slice(BASE.length)) ?? []
      const handler = address.startsWith(BASE) ? handlers.get(decodeURIComponent(host)) : undefined
      if (!handler) return { status: 404, headers: {}, body: Buffer.alloc(0) }
      // Handlers, and the range lookup below, can rely on lower-case names however the caller
      // wrote them.
      const lowerCase = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
      const request = { method, path: decodeURIComponent(path), query: new URLSearchParams(search), headers: lowerCase, signal }
      const answer = await handler({ ...request, body: piecesOf(body) })
      return read(answer, method === 'HEAD', lowerCase.range)
    },
  }
}

async function* piecesOf(body: string | Uint8Array) {
  // An empty body gives a stream without pieces, not one empty piece.
  if (body.length) yield Buffer.from(body as string)
}

async function read(answer: OriginAnswer, isHead: boolean, wanted: string | undefined): Promise<Fetched> {
  if (!('read' in answer)) {
    const { status = 200, headers = {}, body = '' } = answer
    const isWhole = typeof body === 'string' || body instanceof Uint8Array
    return { status, headers, body: isHead ? Buffer.alloc(0) : isWhole ? Buffer.from(body as string) : await buffer(body) }
  }
  try {
    // Only `bytes=first-last` and `bytes=first-` count as a range. Any other form leaves `first`
    // undefined and gets the whole content with status 200.
    const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(wanted ?? '') ?? []
    const start = Number(first ?? 0)
    // The header's last byte is inclusive, `end` is not: with size 10, `bytes=2-5` gives start 2,
    // end 6 and length 4, and `bytes=8-99` is cut to end 10.
    const end = last ? Math.min(Number(last) + 1, answer.size) : answer.size
    if (first !== undefined && start >= answer.size)
      return { status: 416, headers: { 'content-range': `bytes */${answer.size}` }, body: Buffer.alloc(0) }
    return {
      status: first === undefined ? 200 : 206,
      headers: {
        'content-length': String(end - start),
        ...(first !== undefined && { 'content-range': `bytes ${start}-${end - 1}/${answer.size}` }),
        ...answer.headers,
      },
      body: isHead || start === end ? Buffer.alloc(0) : await buffer(answer.read(start, end)),
    }
  } finally {
    // Runs after the body is fully read, and also for HEAD, for status 416 and when reading fails.
    answer.done?.()
  }
}
