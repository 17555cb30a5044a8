import { randomBytes } from 'node:crypto'
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import { StringDecoder } from 'node:string_decoder'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import { rm } from '../../base/files/own-data.ts'
import type { ScriptAnswer, RequestSender } from '../contracts.ts'
import { isFromProgram } from '../processes/other-end.ts'

// Lets Python and Node.js scripts of the agent ask the app for everything that the `tesselwick` program can do. They connect to this
// process on loopback and send one JSON text per line. First they have to show the token that only their own program was given.

/** Takes a script's request as it was sent, and checks it. */
export type AnswerScript = (request: unknown, signal?: AbortSignal, from?: RequestSender) => Promise<ScriptAnswer>

export type ScriptChannel = {
  handOver: { env: Record<string, string>; tokenLine?: string }
  /** Names the program to which the token is given. It may pass the token on, but nobody else is answered. */
  belongsTo: (program: Promise<{ pid: number | undefined }>) => void
  /** Deletes the file with the token once the program has shown the token. */
  removeOnceConnected: (file: string) => void
  close: () => void
}

export const CHANNEL_VARIABLE = 'TESSELWICK_CHANNEL'
export const CHANNEL_TOKEN_VARIABLE = 'TESSELWICK_CHANNEL_TOKEN'

/** Scripts can reach the app unless the person's environment forbids it. */
export const scriptSurfaceOpen = (): boolean => process.env['TESSELWICK_SCRIPT_CHANNEL'] !== '0'

const MAX_LINE_BYTES = 32 * 1024 * 1024
const MAX_TOKEN_LINE_BYTES = 256
const TOKEN_TIMEOUT_MS = 10_000

const MessageSchema = z.object({ id: z.number(), request: z.unknown(), from: z.unknown().optional() })

type Open = {
  answer: AnswerScript
  signal: AbortSignal | undefined
  program?: Promise<{ pid: number | undefined }>
  connections: Set<Socket>
  toRemove: string[]
}
const open = new Map<string, Open>()
let listening: Promise<Server> | undefined

/** Opens the channel for one program. Its token becomes useless once the program has ended. */
export async function openScriptChannel(answer: AnswerScript, signal?: AbortSignal): Promise<ScriptChannel> {
  const server = await (listening ??= listen())
  const token = randomBytes(32).toString('base64url')
  const channel: Open = { answer, signal, connections: new Set(), toRemove: [] }
  open.set(token, channel)
  const { port } = server.address() as AddressInfo
  return {
    handOver: { env: { [CHANNEL_VARIABLE]: `127.0.0.1:${port}`, [CHANNEL_TOKEN_VARIABLE]: token } },
    belongsTo: (program) => void (channel.program = program),
    removeOnceConnected: (file) => channel.toRemove.push(file),
    close() {
      open.delete(token)
      for (const connection of channel.connections) connection.destroy()
      removeFiles(channel)
    },
  }
}

function removeFiles({ toRemove }: Open) {
  // If a file can't be deleted, its token soon opens nothing any more.
  for (const file of toRemove.splice(0)) void rm(file, { force: true }).catch(() => {})
}

function listen(): Promise<Server> {
  const server = createServer(serve)
  server.unref()
  return new Promise((resolve, reject) => {
    server.on('error', (error) => {
      listening = undefined
      reject(error)
    })
    server.listen(0, '127.0.0.1', () => resolve(server))
  })
}

function serve(connection: Socket) {
  let channel: Open | undefined
  let isOwn = Promise.resolve(true)
  const asked = new AbortController()
  connection.setTimeout(TOKEN_TIMEOUT_MS, () => connection.destroy())
  connection.on('error', () => {})
  connection.on('close', () => {
    asked.abort()
    channel?.connections.delete(connection)
  })
  readLines(
    connection,
    () => (channel ? MAX_LINE_BYTES : MAX_TOKEN_LINE_BYTES),
    (line) => {
      if (!channel) {
        channel = open.get(line)
        if (!channel) return connection.destroy()
        connection.setTimeout(0)
        channel.connections.add(connection)
        isOwn = Promise.resolve(channel.program).then((program) => program?.pid === undefined || isFromProgram(program.pid, connection))
        return removeFiles(channel)
      }
      void answer(channel, line)
    },
  )
  async function answer(of: Open, line: string) {
    if (!(await isOwn)) return connection.destroy()
    const reply = await answerLine(of, line, asked.signal)
    return connection.writable && connection.write(`${JSON.stringify(reply)}\n`)
  }
}

async function answerLine({ answer, signal }: Open, line: string, gone: AbortSignal) {
  let id: number | undefined
  try {
    const message = MessageSchema.parse(JSON.parse(line))
    id = message.id
    const reply = await answer(message.request, signal ? AbortSignal.any([signal, gone]) : gone, message.from)
    return { id, ...reply }
  } catch (error) {
    return { id, error: { kind: 'failed', message: messageOf(error) } }
  }
}

function readLines(connection: Socket, limit: () => number, onLine: (line: string) => void) {
  const decoder = new StringDecoder('utf8')
  let parts: string[] = []
  let size = 0
  connection.on('data', (chunk: Buffer) => {
    const [first = '', ...others] = decoder.write(chunk).split('\n')
    parts.push(first)
    size += first.length
    for (const other of others) {
      const line = parts.join('')
      parts = [other]
      size = other.length
      if (line) onLine(line)
    }
    if (size > limit()) connection.destroy()
  })
}
