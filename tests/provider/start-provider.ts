import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { chatCompletions } from './chat-completions.ts'
import { messages } from './messages.ts'
import { settle, type RawAnswer, type Reply, type Speech } from './reply.ts'
import { responses } from './responses.ts'

export type { RawAnswer, Reply, ReplyPart } from './reply.ts'

/** A request as it was received. */
export type ProviderRequest = {
  method: string
  /** Includes the query. */
  path: string
  headers: IncomingHttpHeaders
  /** The body as text, and as an object if it contains one. */
  text: string
  body: Record<string, unknown>
  /** Settles when the whole answer has been sent ("answered"), or when the client disconnected before that ("left"). */
  ended: Promise<'answered' | 'left'>
}

type Answer = Reply | RawAnswer | string
type Answering = Answer | ((request: ProviderRequest) => Answer | Promise<Answer>)

export type Provider = {
  /** Without a path: `http://127.0.0.1:<port>`. Chat completions, responses, messages and model lists are below `/v1`. */
  address: string
  /** All requests so far, the oldest first, including those for model lists. */
  requests: ProviderRequest[]
  /** The ids in the model list. */
  models: string[]
  /** Sets the answers to the next requests, in order. A string is a reply with that text. */
  answer(...answers: Answering[]): void
  /**
   * Answers every matching request, before the answers in order are used. For the app's own requests, such as those for a chat's title, or
   * for a model list in another format.
   */
  answerWhen(fits: (request: ProviderRequest) => boolean, answer: Answering): void
  /** Waits for the request with this number. The first is 0, and those for model lists don't count. */
  request(index: number): Promise<ProviderRequest>
  /** Starts over for the next test: forgets all requests and answers. */
  forget(): void
  stop(): Promise<void>
}

const SPEECHES: Record<string, Speech> = { '/chat/completions': chatCompletions, '/responses': responses, '/messages': messages }

/**
 * A local model provider whose answers the test sets. Supports the three API formats of providers, with and without streaming.
 *
 *     const provider = await startProvider()
 *     provider.answer({ parts: [{ tool: 'shell', input: { command: 'ls' } }] }, 'There are two files.')
 */
export async function startProvider(): Promise<Provider> {
  const queue: Answering[] = []
  const rules: { fits: (request: ProviderRequest) => boolean; answer: Answering }[] = []
  const asked: ProviderRequest[] = []
  let wake: (() => void)[] = []

  const server = createServer((incoming, outgoing) => {
    respond(incoming, outgoing).catch((error: unknown) => {
      if (outgoing.headersSent) outgoing.destroy()
      else sendRaw(outgoing, { status: 500, body: { error: { type: 'server_error', message: String(error) } } })
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  async function respond(incoming: IncomingMessage, outgoing: ServerResponse) {
    const request = await readRequest(incoming, outgoing)
    const path = new URL(request.path, provider.address).pathname
    // Only Ollama itself has these.
    if (path.startsWith('/api/')) return sendRaw(outgoing, { status: 404 })
    provider.requests.push(request)
    const rule = rules.find(({ fits }) => fits(request))
    const isList = request.method === 'GET' && path.endsWith('/models')
    if (isList && !rule) return sendRaw(outgoing, modelList(provider.models, request.headers))

    const answering = rule?.answer ?? queue.shift()
    if (!isList) asked.push(request)
    for (const call of wake) call()
    wake = []
    if (answering === undefined) throw new Error(`The test has no answer for this request: ${request.text.slice(0, 500)}`)
    const answer = typeof answering === 'function' ? await answering(request) : answering
    if (typeof answer === 'object' && 'status' in answer) return sendRaw(outgoing, answer)

    const speech = Object.entries(SPEECHES).find(([end]) => path.endsWith(end))?.[1]
    if (!speech) return sendRaw(outgoing, { status: 404, body: { error: { message: `Nothing is served at ${path}` } } })
    const reply: Reply = typeof answer === 'string' ? { parts: [answer] } : answer
    if (reply.stream?.dropAt === 0) return outgoing.destroy()
    const settled = settle(reply)
    const model = String(request.body.model)
    if (request.body.stream === true) return stream(outgoing, speech.events(settled, model, request.body), reply.stream)
    for (const part of settled.parts) if (part instanceof Promise) await part
    return sendRaw(outgoing, { status: 200, body: speech.whole(settled, model) })
  }

  const provider: Provider = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: [],
    models: ['model-large', 'model-small'],
    answer: (...answers) => void queue.push(...answers),
    answerWhen: (fits, answer) => void rules.push({ fits, answer }),
    async request(index) {
      while (asked.length <= index) await new Promise<void>((resolve) => wake.push(resolve))
      return asked[index]
    },
    forget() {
      for (const list of [queue, rules, asked, provider.requests]) list.length = 0
    },
    stop() {
      server.closeAllConnections()
      return new Promise((resolve) => server.close(() => resolve()))
    },
  }
  return provider
}

async function readRequest(incoming: IncomingMessage, outgoing: ServerResponse): Promise<ProviderRequest> {
  const ended = new Promise<'answered' | 'left'>((resolve) => {
    outgoing.once('finish', () => resolve('answered')).once('close', () => resolve('left'))
  })
  const pieces: Buffer[] = []
  for await (const piece of incoming) pieces.push(piece as Buffer)
  const text = Buffer.concat(pieces).toString()
  let body: Record<string, unknown> = {}
  try {
    body = JSON.parse(text) as Record<string, unknown>
  } catch {
    // Not every body is an object. `text` contains the others.
  }
  return { method: incoming.method ?? 'GET', path: incoming.url ?? '/', headers: incoming.headers, text, body, ended }
}

function sendRaw(outgoing: ServerResponse, { status, headers, body = '', staysOpen }: RawAnswer) {
  const isText = typeof body === 'string'
  outgoing.writeHead(status, { 'content-type': isText ? 'text/plain' : 'application/json', ...headers })
  outgoing.write(isText ? body : JSON.stringify(body))
  if (!staysOpen) outgoing.end()
}

async function stream(outgoing: ServerResponse, events: (string | Promise<unknown>)[], how: NonNullable<Reply['stream']> = {}) {
  outgoing.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  outgoing.flushHeaders()
  outgoing.socket?.setNoDelay(true)
  const left = new Promise<void>((resolve) => outgoing.once('close', resolve))
  const isCut = how.cutAt !== undefined || how.cutEvery !== undefined
  let sent = 0
  let waiting = Buffer.alloc(0)

  /** Sends what is waiting, in pieces. Returns false if the connection is closed. */
  async function flush() {
    while (waiting.length) {
      const cuts = [...(how.cutAt ?? []), how.cutEvery ? (Math.floor(sent / how.cutEvery) + 1) * how.cutEvery : Infinity]
      const next = Math.min(...cuts.filter((place) => place > sent), how.dropAt ?? Infinity, sent + waiting.length)
      if (next > sent) outgoing.write(waiting.subarray(0, next - sent))
      waiting = waiting.subarray(next - sent)
      sent = next
      // Wait between two pieces, so that they are sent separately.
      await wait(how.pauseMs ?? 0)
      if (how.dropAt === sent) outgoing.destroy()
      if (outgoing.destroyed) return false
    }
    return true
  }

  for (const event of events) {
    if (typeof event === 'string') {
      waiting = Buffer.concat([waiting, Buffer.from(event)])
      if (isCut) continue
    }
    if (!(await flush())) return
    if (typeof event !== 'string') {
      const alive = how.aliveEveryMs && setInterval(() => outgoing.write(': still here\n\n'), how.aliveEveryMs)
      await Promise.race([event, left])
      if (alive) clearInterval(alive)
    }
    if (outgoing.destroyed) return
  }
  if ((await flush()) && !how.staysOpen) outgoing.end()
}

/** Clients of the messages API identify themselves with a header, and get the model list in another format. */
function modelList(ids: string[], headers: IncomingHttpHeaders): RawAnswer {
  if (!headers['anthropic-version'])
    return {
      status: 200,
      body: { object: 'list', data: ids.map((id) => ({ id, object: 'model', created: 1_700_000_000, owned_by: 'tests' })) },
    }
  const data = ids.map((id) => ({ type: 'model', id, display_name: id, created_at: '2026-01-01T00:00:00Z' }))
  return { status: 200, body: { data, has_more: false, first_id: ids[0] ?? null, last_id: ids.at(-1) ?? null } }
}
