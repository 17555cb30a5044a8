import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import type { JSONRPCMessage } from '@modelcontextprotocol/server'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { Pushable } from './pushable.ts'
import { programArguments } from './arguments.ts'
import { controlRequest } from './control-requests.ts'
import type { ConversationOptions, OpenConversation } from './conversation.ts'
import { ClaudeCodeMessageSchema, type ClaudeCodeMessage } from './messages.ts'
import { connectServer } from './server-channel.ts'

const START_LIMIT_MS = 60_000
/** How long Claude Code may take to exit after its input has closed. It writes the end of its transcript during that time. */
const END_BY_ITSELF_MS = 1500
/** Large, because a line may contain pictures. */
const MAX_LINE_BYTES = 64 * 1024 * 1024
/** How much unread output may pile up before Claude Code has to pause. */
const MAX_UNREAD_CHARACTERS = 32 * 1024 * 1024
const AFTER_TOOLS = 'after-tools'

/** A request from Claude Code to the app. */
const RequestSchema = z.object({
  request_id: z.string(),
  request: z.discriminatedUnion('subtype', [
    z.object({ subtype: z.literal('mcp_message'), server_name: z.string(), message: z.custom<JSONRPCMessage>(isRecord) }),
    z.object({ subtype: z.literal('hook_callback'), callback_id: z.string() }),
    z.object({ subtype: z.literal('can_use_tool') }),
  ]),
})
const AnswerSchema = z.object({
  response: z.discriminatedUnion('subtype', [
    z.object({ subtype: z.literal('success'), request_id: z.string(), response: z.unknown().optional() }),
    z.object({ subtype: z.literal('error'), request_id: z.string(), error: z.string() }),
  ]),
})
/** Other messages contain nothing that the app reads. */
const READ_TYPES: ReadonlySet<unknown> = new Set(ClaudeCodeMessageSchema.options.map(({ shape }) => shape.type.value))

/** Starts Claude Code and exchanges messages with it over standard input and output, as one line of JSON each. */
export const openConversation: OpenConversation = (input, options) => {
  const ending = new AbortController()
  const { cwd, environment: env, executable: command, onTrouble, startProcess } = options
  const { stdin, stdout, stopped } = startProcess({ command, args: programArguments(options), cwd, env, signal: ending.signal })
  const server = connectServer(options.server.instance)
  const unread = new Pushable<{ message: ClaudeCodeMessage; length: number }>()
  const messages = unread[Symbol.asyncIterator]()
  const asked = new Map<string, PromiseWithResolvers<unknown>>()
  let unreadLength = 0
  let isOver = false

  // Claude Code may exit while the app is writing to it.
  stdin.on('error', () => {})
  stdout.on('error', () => {})
  stdout.on('end', () => endSoon())
  readLines(stdout, {
    maxBytes: MAX_LINE_BYTES,
    onLine: take,
    onTooLong: () => giveUp(`Claude Code wrote a line of more than ${MAX_LINE_BYTES / 1024 / 1024} MB.`),
  })
  void stopped.then(finish)

  const started = ask({ subtype: 'initialize', ...startOptions(options) })
  const startLimit = setTimeout(() => giveUp('Claude Code did not start in time.'), START_LIMIT_MS)
  startLimit.unref()
  void started.then(
    () => {
      clearTimeout(startLimit)
      return feed()
    },
    (error: Error) => giveUp(error.message),
  )

  function write(message: unknown): boolean {
    return isOver || !stdin.writable || stdin.write(`${JSON.stringify(message)}\n`)
  }

  async function feed() {
    for await (const frame of input) {
      if (isOver) return
      if (!write(frame)) await Promise.race([once(stdin, 'drain').catch(() => {}), stopped])
    }
  }

  function ask(request: { subtype: string }): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>()
    // When the conversation ends, nobody may be awaiting the answer any more.
    answer.promise.catch(() => {})
    if (isOver) {
      answer.reject(new Error('Claude Code exited.'))
      return answer.promise
    }
    const id = randomUUID()
    asked.set(id, answer)
    write({ type: 'control_request', request_id: id, request })
    return answer.promise
  }

  function take(line: string) {
    if (isOver || !line.trim()) return
    const message = jsonOf(line)
    if (!isRecord(message)) {
      // Text printed by a library is ignored, but a damaged message would leave a gap in the conversation.
      return line.startsWith('{') ? giveUp('Claude Code wrote a damaged message.') : onTrouble(line.slice(0, 1000))
    }
    if (message.type === 'control_request') return void serve(message)
    if (message.type === 'control_response') return takeAnswer(message)
    if (!READ_TYPES.has(message.type)) return
    const read = ClaudeCodeMessageSchema.safeParse(message)
    if (!read.success) return giveUp(`Claude Code wrote a message of type ${String(message.type)} that this app does not read.`)
    unreadLength += line.length
    unread.push({ message: read.data, length: line.length })
    if (unreadLength > MAX_UNREAD_CHARACTERS) stdout.pause()
  }

  function takeAnswer(message: unknown) {
    const answer = AnswerSchema.safeParse(message).data?.response
    if (!answer) return
    const waiting = asked.get(answer.request_id)
    asked.delete(answer.request_id)
    if (answer.subtype === 'success') waiting?.resolve(answer.response)
    else waiting?.reject(new Error(answer.error))
  }

  async function serve(message: Record<string, unknown>) {
    const id = message.request_id
    const read = RequestSchema.safeParse(message)
    try {
      if (!read.success) throw new Error('This app does not answer that.')
      const response = await answerTo(read.data.request)
      write({ type: 'control_response', response: { subtype: 'success', request_id: id, response } })
    } catch (error) {
      write({ type: 'control_response', response: { subtype: 'error', request_id: id, error: String(error) } })
    }
  }

  async function answerTo(request: z.output<typeof RequestSchema>['request']) {
    switch (request.subtype) {
      case 'mcp_message':
        if (request.server_name !== options.server.name) throw new Error(`There is no server ${request.server_name}.`)
        return { mcp_response: await server.ask(request.message) }
      case 'hook_callback':
        return (request.callback_id === AFTER_TOOLS && options.afterTools()) || {}
      case 'can_use_tool':
        return { behavior: 'deny', message: 'This tool is not available.' }
    }
  }

  function giveUp(why: string) {
    if (isOver) return
    onTrouble(why)
    finish()
    ending.abort()
  }

  /** Tells readers at once that the conversation is over, even if the process takes longer to exit. */
  function finish() {
    isOver = true
    clearTimeout(startLimit)
    unread.end()
    for (const { reject } of asked.values()) reject(new Error('Claude Code exited.'))
    asked.clear()
    server.close()
    stdout.resume()
  }

  /** Ends the process after Claude Code has finished, or should have. */
  function endSoon() {
    const limit = setTimeout(() => ending.abort(), END_BY_ITSELF_MS)
    limit.unref()
    void stopped.then(() => clearTimeout(limit))
  }

  return {
    messages: {
      async next() {
        const { done, value } = await messages.next()
        if (done) return { done, value: undefined }
        unreadLength -= value.length
        if (stdout.isPaused() && unreadLength < MAX_UNREAD_CHARACTERS / 2) stdout.resume()
        return { done: false, value: value.message }
      },
    },
    started,
    control: (name, ...more) => started.then(() => ask(controlRequest(name, more))),
    close() {
      if (isOver) return endSoon()
      // Lets answers that were just given reach Claude Code first.
      setImmediate(() => {
        finish()
        stdin.end()
        endSoon()
      })
    },
  }
}

function startOptions({ server, systemPrompt, toolAliases }: ConversationOptions) {
  return {
    hooks: { PostToolBatch: [{ hookCallbackIds: [AFTER_TOOLS] }] },
    sdkMcpServers: [server.name],
    systemPrompt,
    toolAliases,
  }
}

const NEWLINE = 10

/** Calls `onLine` for each complete line of a stream, without its line end. An incomplete last line is dropped. */
function readLines(stream: Readable, { maxBytes, onLine, onTooLong }: LineReading): void {
  let pieces: Buffer[] = []
  let length = 0
  const take = (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(NEWLINE); end >= 0; end = chunk.indexOf(NEWLINE, start)) {
      const last = chunk.subarray(start, end)
      start = end + 1
      if (length + last.length > maxBytes) return tooLong()
      const line = pieces.length ? Buffer.concat([...pieces, last]) : last
      pieces = []
      length = 0
      onLine(line.toString('utf8'))
    }
    const rest = chunk.subarray(start)
    length += rest.length
    if (length > maxBytes) return tooLong()
    if (rest.length) pieces.push(rest)
  }
  const tooLong = () => {
    pieces = []
    stream.off('data', take).resume()
    onTooLong()
  }
  stream.on('data', take)
}

type LineReading = { maxBytes: number; onLine: (line: string) => void; onTooLong: () => void }
