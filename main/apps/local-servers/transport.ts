import { finished } from 'node:stream/promises'
import { ReadBuffer, serializeMessage, type Transport } from '@modelcontextprotocol/client'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { reportsChanges } from '../../shell/changes/reports.ts'
import { launchNative, type StartedProgram } from '../../shell/launch/launch-native.ts'
import { killTreeAtOnce } from '../../shell/processes/signals.ts'
import { MAX_ANSWER_BYTES, TOO_LONG } from '../mcp/fetch.ts'
import type { LocalLaunch } from './prepare.ts'

/** How long a server has to exit by itself after its input is closed. */
const GRACEFUL_END_MS = 2000
const LAST_READ_MS = 200
const LAST_WORDS_LENGTH = 2000

/**
 * Starts a server on this computer for one connection over its standard input and output. Closing the connection ends the server and every
 * process it started.
 */
export function createLocalTransport({ args, command, cwd, env, reach }: LocalLaunch): Transport & {
  /** The last that the server wrote to standard error, which usually says why it ended. */
  lastWords: () => string | undefined
} {
  const buffer = new ReadBuffer({ maxBufferSize: MAX_ANSWER_BYTES })
  const ending = new AbortController()
  let starting: Promise<StartedProgram> | undefined
  let server: StartedProgram | undefined
  let closing: Promise<void> | undefined
  let words = ''

  const transport: ReturnType<typeof createLocalTransport> = {
    async start() {
      // Before that, programs may get files that were open when the app started.
      await reportsChanges()
      starting = launchNative({
        program: command,
        args,
        cwd,
        env,
        reach,
        signal: ending.signal,
        stdin: 'write',
        stdout: 'read',
        stderr: 'read',
      })
      server = await starting
      const { exited, stderr, stdin, stdout } = server
      stdin?.on('error', () => {}) // The server has ended, which `exited` reports.
      stdout?.on('data', (chunk: Buffer) => read(chunk))
      stdout?.on('error', (error: Error) => transport.onerror?.(error))
      stderr?.setEncoding('utf8').on('data', (text: string) => (words = (words + text).slice(-LAST_WORDS_LENGTH)))
      stderr?.on('error', () => {})
      const neverRan = server.pid === undefined ? (await exited).shortMessage : undefined
      if (neverRan !== undefined) throw new Error(neverRan.split('\n').slice(1).join('\n'))
      void exited.then(() => transport.close())
    },
    async send(message) {
      const { stdin } = server ?? {}
      if (!stdin?.writable) throw new Error('The server has ended.')
      if (!stdin.write(serializeMessage(message))) await Promise.race([drained(stdin), server?.exited])
    },
    close: () => (closing ??= end()),
    // If the start was cut off, the first word may be half a key.
    lastWords: () => (words.length < LAST_WORDS_LENGTH ? words : words.replace(/^[\w.~%+/=-]+/, '')).trim() || undefined,
  }

  function read(chunk: Buffer) {
    try {
      buffer.append(chunk)
    } catch {
      words = TOO_LONG
      ending.abort()
      void transport.close()
      return
    }
    for (;;) {
      try {
        const message = buffer.readMessage()
        if (!message) return
        transport.onmessage?.(message)
      } catch (error) {
        transport.onerror?.(error as Error)
      }
    }
  }

  async function end() {
    await starting?.catch(() => {}) // Whoever started the server gets the error.
    if (server) {
      server.stdin?.end()
      const hasEnded = await withinTimeout(
        server.exited.then(() => true),
        GRACEFUL_END_MS,
      )
      // Processes that the server started may still be running. They get no time to end by themselves.
      if (hasEnded && server.pid !== undefined && process.platform !== 'win32') killTreeAtOnce(server.pid)
      else ending.abort()
      await server.settle().catch(() => {})
      // The server's last output may still be on its way.
      const ends = [server.stdout, server.stderr].flatMap((stream) => (stream ? [finished(stream).catch(() => {})] : []))
      await withinTimeout(Promise.all(ends), LAST_READ_MS)
      server.stdout?.destroy()
      server.stderr?.destroy()
    }
    transport.onclose?.()
  }
  return transport
}

const drained = (stream: NodeJS.WritableStream) => new Promise<void>((resolve) => void stream.once('drain', () => resolve()))
