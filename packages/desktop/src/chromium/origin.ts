import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Origin, OriginAnswer, OriginHandler, RangedAnswer } from '../types/origin.ts'
import { decodePath } from './interface-files.ts'
import { keepHandlers } from '../last-handler.ts'

/**
 * A media player that has buffered enough leaves the rest of its response waiting. Six of these would use up every connection that the
 * browser opens to one host, and pictures would take many seconds to load. So send one part at a time: the player asks for the next one
 * when it needs it.
 */
const PLAYER_PART_BYTES = 1024 * 1024

type Answer = (rest: string, request: IncomingMessage, response: ServerResponse) => Promise<void>
type OriginRoom = {
  origin: Origin
  /** Answers a request with the right secret. `rest` is the part of the path after it. */
  answer: Answer
  /** Answers a request that needs no secret. */
  answerOpen: Answer
}

/** Creates the hosts that other rooms answer, below the private host's address. */
export function createOrigin(base: () => string, logger: Logger): OriginRoom {
  const hosts = createHosts(logger)
  const openHosts = createHosts(logger)
  return {
    origin: {
      handle: hosts.handle,
      handleOpen: openHosts.handle,
      addressOf: (host, path) => `${base()}/at/${[host, ...path.split('/')].map(encodeURIComponent).join('/')}`,
    },
    answer: hosts.answer,
    answerOpen: openHosts.answer,
  }
}

function createHosts(logger: Logger): { handle: Origin['handle']; answer: Answer } {
  const handlers = keepHandlers<OriginHandler>()
  return {
    handle: handlers.set,
    async answer(rest, request, response) {
      const [, host = '', path = ''] = /^([^/?]*)\/?([^?]*)/.exec(rest) ?? []
      const handler = handlers.get(decodePath(host) ?? '')
      const decoded = decodePath(path)
      if (!handler || decoded === undefined) return void response.writeHead(404).end()
      const ending = new AbortController()
      response.once('close', () => ending.abort())
      try {
        const answer = await handler({
          method: request.method ?? 'GET',
          path: decoded,
          query: new URL(rest, 'http://host').searchParams,
          headers: request.headers as Record<string, string | undefined>,
          body: request,
          signal: ending.signal,
        })
        await send(answer, request, response)
      } catch (error) {
        // It isn't an error if the page left early.
        if (!ending.signal.aborted) logger.error(`The host "${host}" failed to answer`, error)
        if (response.headersSent) response.destroy()
        else response.writeHead(500).end()
      }
    },
  }
}

async function send(answer: OriginAnswer, request: IncomingMessage, response: ServerResponse) {
  const isHead = request.method === 'HEAD'
  if ('read' in answer) return sendRange(answer, request, response)
  const { status = 200, headers = {}, body } = answer
  response.writeHead(status, headers)
  if (isHead || body === undefined) response.end()
  else if (typeof body === 'string' || body instanceof Uint8Array) response.end(body)
  else await pipeline(toStream(body), response)
}

async function sendRange(answer: RangedAnswer, { method, headers }: IncomingMessage, response: ServerResponse) {
  try {
    const range = requestedRange(headers.range, answer.size)
    if (range === 'outside') return void response.writeHead(416, { 'content-range': `bytes */${answer.size}` }).end()
    const { start, end: last } = range ?? { start: 0, end: answer.size }
    const isPlayer = /^(?:audio|video)$/.test(String(headers['sec-fetch-dest']))
    const end = range && isPlayer ? Math.min(last, start + PLAYER_PART_BYTES) : last
    response.writeHead(range ? 206 : 200, {
      'accept-ranges': 'bytes',
      'content-length': end - start,
      ...(range && { 'content-range': `bytes ${start}-${end - 1}/${answer.size}` }),
      ...answer.headers,
    })
    if (method === 'HEAD' || start === end) response.end()
    else await pipeline(toStream(exactly(end - start, answer.read(start, end))), response)
  } finally {
    answer.done?.()
  }
}

/**
 * Yields exactly the promised number of bytes, or throws. If a file shrank or grew meanwhile, it would corrupt the next response on the
 * same connection.
 */
async function* exactly(length: number, body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  let left = length
  for await (const part of body) {
    if (part.length > left) {
      yield part.subarray(0, left)
      return
    }
    left -= part.length
    yield part
  }
  if (!left) return
  throw new Error(`The content ended ${left} bytes early`)
}

const toStream = (body: AsyncIterable<Uint8Array>) => (body instanceof Readable ? body : Readable.from(body, { objectMode: false }))

/** Returns the first range that a page asks for, or undefined for the whole content and for headers that can't be understood. */
export function requestedRange(header: string | undefined, size: number): { start: number; end: number } | 'outside' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (first === undefined || (!first && !last)) return undefined
  if (!first) return Number(last) && size ? { start: Math.max(0, size - Number(last)), end: size } : 'outside'
  const start = Number(first)
  const end = last ? Math.min(Number(last) + 1, size) : size
  if (last && Number(last) < start) return undefined
  return start < size ? { start, end } : 'outside'
}
