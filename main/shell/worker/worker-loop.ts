/*
 * Runs shell commands in a worker thread: each `exec` message starts a run, and its output, result
 * or error goes back over the same port. What the main thread has to do is requested by a message
 * with a new number. The function that settles the waiting promise is kept in a map under that
 * number until the reply comes. Hooks for other modules are set before the port is listened to, so
 * they are in place for the first command. Runs overlap, so most hooks learn from the call context
 * which command they belong to.
 */
import type { MessagePort } from 'node:worker_threads'
import { CommandRuns } from '../command-runs.ts'
import { currentCall, withinCall } from '../../base/turns/call-context.ts'
import { exceptionRecorder } from '../../base/capture-exception.ts'
import { noteSilentPlaces } from '../../base/disks/silent-disks.ts'
import { setNetworkVariables } from '../../base/network/network-variables.ts'
import { setWorkspaceConfig } from '../../base/workspace-config.ts'
import { commandLooks, type FollowCommandLook } from '../../permissions/mac/macos-prompts.ts'
import { type ScriptAnswer, defineCommand, type RequestSender, type ShellCommand, type ShellCommandResult } from '../contracts.ts'
import { endingWhatMayChange } from '../commands/git/work-in-repository.ts'
import { fetchProgram, type FetchProgram } from '../fetched-programs.ts'
import { noteAgentsInstructions } from '../file-system/standing-instructions.ts'
import { maskCredentials } from '../output/filter-shell-output.ts'
import { observeSubprocessTrees } from '../processes/process-trees.ts'
import { createChatShell } from './chat-shell.ts'
import type { ToMain, ToWorker } from './messages.ts'
import { fromWireError, toWireError } from './wire-error.ts'
import { workerConfig } from './worker-config.ts'

type Waiting<Answer> = { resolve: (answer: Answer) => void; reject: (error: unknown) => void }
type Exec = Extract<ToWorker, { type: 'exec' }>

/** Runs the shells of all chats on request of the main thread. Each command gets its own shell. */
export function startWorkerLoop(port: MessagePort, commands: readonly ShellCommand[] = []): void {
  const post = (message: ToMain) => port.postMessage(message)
  // The keys here are the main thread's ids for runs. The maps below use numbers from `lastId`
  // instead.
  const runs = new Map<number, AbortController>()
  const calls = new Map<number, Waiting<ShellCommandResult>>()
  const requests = new Map<number, (reply: ScriptAnswer) => void>()
  const chunks = new Map<number, () => void>()
  const endings = new Map<number, (any: boolean) => void>()
  const fetches = new Map<number, Waiting<void> & { progress: (line: string) => void }>()
  // One counter for all kinds of requests. `call-abort` names just a `callId`, so a number must
  // not stand for both a command in `calls` and a script's request in `requests`.
  let lastId = 0
  // The context goes through JSON because `postMessage` throws on functions, which JSON leaves
  // out.
  const captureException = (error: unknown, context?: Record<string, unknown>) =>
    post({
      type: 'exception',
      error: toWireError(error),
      ...(context && { context: JSON.parse(JSON.stringify(context)) as typeof context }),
    })

  exceptionRecorder.from((error, context) => captureException(error, context)).give()
  // The id is read when the event occurs, so these callbacks must run within the call context of
  // the command that started the process.
  observeSubprocessTrees({
    started: (pid) => post({ type: 'tree-started', id: currentCall().execId, pid }),
    settled: (pid) => post({ type: 'tree-settled', id: currentCall().execId, pid }),
  })

  // Nothing is kept in a map here, because no reply is expected. The returned function ends the
  // watch by its number.
  const followLook: FollowCommandLook = (asker, root) => {
    const watchId = ++lastId
    post({ type: 'macos-watch', watchId, asker, root })
    return () => post({ type: 'macos-unwatch', watchId })
  }
  commandLooks.from(followLook).give()

  noteAgentsInstructions.from(async (change) => post({ type: 'instructions-changed', id: currentCall().execId, ...change })).give()

  // Resolves with the `any` of the `programs-ended` message. There is no time limit, so the caller
  // waits until the main thread answers.
  const endPrograms = (places: readonly string[]) =>
    new Promise<boolean>((resolve) => {
      const requestId = ++lastId
      endings.set(requestId, resolve)
      post({ type: 'end-programs', id: currentCall().execId, requestId, places })
    })
  endingWhatMayChange.from(endPrograms).give()

  const fetchOnMain: FetchProgram = (name, progress) =>
    new Promise((resolve, reject) => {
      const requestId = ++lastId
      fetches.set(requestId, { progress, resolve, reject })
      post({ type: 'fetch-program', requestId, name })
    })
  fetchProgram.from(fetchOnMain).give()

  port.on('message', (message: ToWorker) => {
    // Sent before the message is handled, so it says that the worker received it, not that the
    // command has started or stopped.
    if (message.type === 'exec' || message.type === 'abort') post({ type: 'heard' })
    switch (message.type) {
      case 'exec':
        // Not awaited, so that further messages are handled while the command runs, among them its
        // own `abort` and the replies it waits for.
        return void runExec(message)
      case 'abort':
        // An abort that arrives after the run has ended finds no controller and does nothing.
        return runs.get(message.id)?.abort()
      case 'call-result':
        return take(calls, message.callId)?.resolve(message.result)
      case 'call-error':
        return take(calls, message.callId)?.reject(fromWireError(message.error))
      case 'capability-reply':
        return take(requests, message.callId)?.(message.reply)
      case 'chunk-ack':
        return take(chunks, message.seq)?.()
      case 'programs-ended':
        return take(endings, message.requestId)?.(message.any)
      case 'fetch-progress':
        // Uses `get` instead of `take`, because the entry is still needed for more lines and for
        // the final `program-fetched`.
        return fetches.get(message.requestId)?.progress(message.line)
      case 'program-fetched': {
        const fetched = take(fetches, message.requestId)
        return message.problem === undefined ? fetched?.resolve() : fetched?.reject(new Error(message.problem))
      }
    }
  })

  // Reports the rows of `commandRuns` just before the result or the error. A port keeps the order
  // of messages, so the main thread has the rows by the time the run ends.
  async function runExec({ bashEnv, changes, command, config, execOptions, id, mainCommands, network, path, stream }: Exec) {
    const controller = new AbortController()
    runs.set(id, controller)
    const commandRuns = new CommandRuns(() => post({ type: 'ran', id, rows: commandRuns.rows() }))
    const { chatId, sessionId } = bashEnv
    // What `currentCall()` returns to the hooks above while this command runs. `outputSink` exists
    // only if the output is to be streamed.
    const call = {
      commandRuns,
      execId: id,
      turn: { chatId, sessionId },
      ...(changes && { changes }),
      ...(stream && { outputSink: (text: string) => sendChunk(id, text) }),
    }
    try {
      setWorkspaceConfig(workerConfig(config, captureException))
      setNetworkVariables(network)
      // Passes on just the paths of silent rules: a silent rule for "/a" and an ordinary one for
      // "/b" give ["/a"].
      noteSilentPlaces(bashEnv.layout.rules.rules.flatMap(({ path: place, silent }) => (silent ? [place] : [])))
      // List all attributes: the interpreter protects this object while any chat's command runs, and accepts nothing less.
      if (path !== undefined)
        Object.defineProperty(process.env, 'PATH', { value: path, configurable: true, enumerable: true, writable: true })
      const result = await withinCall(call, async () => {
        const shell = await createChatShell(bashEnv, {
          answerScript: (request, signal, from) => answerOnMain(id, request, signal, from),
          commands: [...commands, ...mainCommands.map((name) => standIn(id, name))],
        })
        // The signal comes after the spread, so it replaces any signal in `execOptions` and
        // `abort` messages reach the shell.
        return shell.exec(command, { ...execOptions, signal: controller.signal })
      })
      post({ type: 'ran', id, rows: commandRuns.rows() })
      // This is the text's way out of the shell. The main thread must not be held up by a long one.
      const { stderr, stdout } = result
      post({ type: 'result', id, result: { ...result, stderr: maskCredentials(stderr), stdout: maskCredentials(stdout) } })
    } catch (error) {
      // Commands that ran before the failure are still reported.
      post({ type: 'ran', id, rows: commandRuns.rows() })
      post({ type: 'error', id, error: toWireError(error) })
    } finally {
      runs.delete(id)
    }
  }

  // Resolves when the main thread acknowledges this `seq`. A writer that awaits it therefore can't
  // run ahead of the reader.
  function sendChunk(id: number, text: string): Promise<void> {
    const seq = ++lastId
    return new Promise((resolve) => {
      chunks.set(seq, resolve)
      post({ type: 'chunk', id, seq, text })
    })
  }

  /** Never rejects, so that a script always gets a reply. */
  function answerOnMain(id: number, request: unknown, signal: AbortSignal | undefined, from?: RequestSender): Promise<ScriptAnswer> {
    const callId = ++lastId
    return new Promise((resolve) => {
      const withdraw = withdrawOnAbort(callId, signal)
      // Stops listening for an abort first, so that an answered request is not withdrawn
      // afterwards.
      requests.set(callId, (reply) => (withdraw(), resolve(reply)))
      post({ type: 'capability', callId, id, request, ...(from !== undefined && { from }) })
    })
  }

  /** A command that the main thread runs. Even if it is stopped, it ends only with that thread's answer. */
  function standIn(id: number, name: string): ShellCommand {
    return defineCommand(name, (args, { cwd, env, signal, stdin }) => {
      const callId = ++lastId
      return new Promise<ShellCommandResult>((resolve, reject) => {
        const withdraw = withdrawOnAbort(callId, signal)
        // Both ways of settling remove the abort listener, since the signal can outlive this one
        // call.
        calls.set(callId, {
          resolve: (result) => (withdraw(), resolve(result)),
          reject: (error) => (withdraw(), reject(error)),
        })
        // Text with one character per byte keeps binary input intact: the byte 0xff becomes "ÿ",
        // where decoding as UTF-8 would lose it.
        post({ type: 'call', callId, id, name, args, cwd, env: Object.fromEntries(env), stdin: Buffer.from(stdin).toString('latin1') })
      })
    })
  }

  // Only tells the main thread about the abort and leaves the promise open. The caller must run
  // the returned function once the answer is there.
  function withdrawOnAbort(callId: number, signal: AbortSignal | undefined): () => void {
    const withdraw = () => post({ type: 'call-abort', callId })
    signal?.addEventListener('abort', withdraw, { once: true })
    return () => signal?.removeEventListener('abort', withdraw)
  }
}

/**
 * Removes the entry as it reads it, so a second reply with the same number finds nothing and is
 * ignored.
 */
function take<Key, Value>(waiting: Map<Key, Value>, key: Key): Value | undefined {
  const value = waiting.get(key)
  waiting.delete(key)
  return value
}
