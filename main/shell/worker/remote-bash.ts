import type { CaptureException } from '@tesselwick/shared/logger.ts'
import type { Worker } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { ScriptAnswer } from '../contracts.ts'
import { captureCall, currentCall, type Call, type TreeListener } from '../../base/turns/call-context.ts'
import { networkVariables } from '../../base/network/network-variables.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { watchForMacosAsking } from '../../permissions/mac/macos-prompts.ts'
import { fetchProgram } from '../fetched-programs.ts'
import { noteAgentsInstructions } from '../file-system/standing-instructions.ts'
import type { AnswerScript } from '../launch/script-channel.ts'
import { endWhatMayChange } from '../processes/closed-folders.ts'
import { terminateSubprocessTree } from '../processes/process-trees.ts'
import type { ToMain, ToWorker } from './messages.ts'
import type { ChatShell, ShellOptions, ShellRunOptions, ShellRunResult } from './shell-options.ts'
import { fromWireError, toWireError } from './wire-error.ts'
import { sentConfig } from './worker-config.ts'

/** What a call's shell needs from the main thread. */
export type MainThreadParts = {
  /** Creates the shell in which `mainCommands` run. Called once, when the first of them is used. */
  mainShell: () => Promise<ChatShell>
  /** Commands that need the chat's records, the running programs or the browser. */
  mainCommands: readonly string[]
  /** Answers requests that the call's scripts send to the app. */
  answerScript?: AnswerScript
}

/** Commands that run on the main thread. The worker's shell has only stand-ins for them. */
export const MAIN_THREAD_COMMANDS = ['tesselwick', 'agent-browser', 'fg', 'kill', 'jobs'] as const

type PendingExec = Omit<MainThreadParts, 'answerScript' | 'mainShell'> & {
  answerScript: AnswerScript
  /** Created once per run, when it is first needed. */
  mainBash: () => Promise<ChatShell>
  calls: Map<number, AbortController>
  call: Readonly<Call>
  inContext: ReturnType<typeof captureCall>
  resolve: (result: ShellRunResult) => void
  reject: (error: unknown) => void
  signal: AbortSignal | undefined
  /** Settles when the sink has accepted everything received so far. */
  sinkDone: Promise<void>
}

const answerNothing: AnswerScript = async () => ({ error: { kind: 'failed', message: 'the app answers no scripts here.' } })

type WorkerRecord = {
  worker: Worker
  pending: Map<number, PendingExec>
  /** Programs that the worker started and hasn't reported as finished. Nobody else would end them. */
  trees: Map<number, TreeListener | undefined>
  retired: boolean
  /** Functions that end the watches for macOS' prompt. */
  macosWatches: Map<number, () => void>
  post: (message: ToWorker) => void
  /** One timer for each message that the worker hasn't confirmed yet, in order. */
  unheard: NodeJS.Timeout[]
}

/**
 * A command that never yields blocks the thread for every chat, and can't be stopped. So the worker is ended after this time without a
 * response.
 */
const MAX_DEAF_MS = 60_000

let startWorker: ((name: string) => Worker) | undefined
/** Sets how to start the thread in which all shells run. Call it once, before the first command. */
export function setBashWorkerFactory(factory: ((name: string) => Worker) | undefined): void {
  startWorker = factory
}

let current: WorkerRecord | undefined
let lastExecId = 0

/** A shell for a chat or a task that runs outside the main thread. */
export function createRemoteBash(options: ShellOptions, parts: MainThreadParts): ChatShell {
  return { exec: async (command, execOptions = {}) => execRemotely(options, parts, command, execOptions) }
}

function execRemotely(bashEnv: ShellOptions, parts: MainThreadParts, command: string, { signal, ...execOptions }: ShellRunOptions) {
  const record = getInstance()
  const id = ++lastExecId
  const call = currentCall()
  const { promise, reject, resolve } = Promise.withResolvers<ShellRunResult>()
  const abort = () => tell(record, { type: 'abort', id })
  const settled = () => {
    signal?.removeEventListener('abort', abort)
    record.pending.delete(id)
    if (record.pending.size === 0) record.worker.unref()
  }
  let shell: Promise<ChatShell> | undefined
  const mainBash = () => (shell ??= parts.mainShell())
  record.pending.set(id, {
    ...parts,
    answerScript: parts.answerScript ?? answerNothing,
    mainBash,
    call,
    calls: new Map(),
    inContext: captureCall(),
    resolve: (result) => (settled(), resolve(result)),
    reject: (error) => (settled(), reject(error)),
    signal,
    sinkDone: Promise.resolve(),
  })
  record.worker.ref()
  try {
    tell(record, {
      type: 'exec',
      id,
      command,
      bashEnv,
      config: sentConfig(getWorkspaceConfig()),
      execOptions,
      path: process.env['PATH'],
      network: networkVariables(),
      stream: call.outputSink !== undefined,
      changes: call.changes,
      mainCommands: [...parts.mainCommands],
    })
  } catch (error) {
    record.pending.get(id)?.reject(error instanceof Error ? error : new Error(String(error)))
    return promise
  }
  if (signal?.aborted) abort()
  else signal?.addEventListener('abort', abort, { once: true })
  return promise
}

function getInstance(): WorkerRecord {
  if (current) return current
  if (!startWorker) throw new Error('The bash worker is enabled but no worker factory was set (setBashWorkerFactory).')
  const worker = startWorker('bash')
  const record: WorkerRecord = {
    worker,
    pending: new Map(),
    trees: new Map(),
    macosWatches: new Map(),
    retired: false,
    post: (message) => worker.postMessage(message),
    unheard: [],
  }
  // An idle worker mustn't keep the app from exiting.
  worker.unref()
  worker.on('message', (message: ToMain) => handle(record, message))
  worker.on('error', (error) => retire(record, new Error(`The bash worker crashed: ${messageOf(error)}`, { cause: error })))
  worker.on('exit', (code) => retire(record, new Error(`The bash worker exited with code ${code}.`)))
  current = record
  return record
}

function tell(record: WorkerRecord, message: ToWorker) {
  record.post(message)
  const giveUp = () => {
    retire(record, new Error('The bash worker was held up by one of its commands and had to be ended.'))
    void record.worker.terminate()
  }
  record.unheard.push(setTimeout(giveUp, MAX_DEAF_MS).unref())
}

/** Gives up a dead worker. Its commands fail, and the programs that they started are ended. The next command starts a new worker. */
function retire(record: WorkerRecord, error: Error) {
  if (record.retired) return
  record.retired = true
  if (current === record) current = undefined
  captureException()(error)
  for (const pending of record.pending.values()) {
    for (const call of pending.calls.values()) call.abort(error)
    pending.reject(error)
  }
  for (const [pid, listener] of record.trees) void terminateSubprocessTree(pid).then((isGone) => isGone && listener?.settled(pid))
  record.trees.clear()
  for (const stop of record.macosWatches.values()) stop()
  record.macosWatches.clear()
}

const captureException = (): CaptureException => getWorkspaceConfig().captureException ?? (() => {})

function handle(record: WorkerRecord, message: ToMain): void {
  // Commands that were stopped because their worker died get no more messages.
  if (record.retired) return
  if (message.type === 'heard') return clearTimeout(record.unheard.shift())
  if (message.type === 'exception') return captureException()(fromWireError(message.error), message.context)
  if (message.type === 'call-abort') {
    for (const { calls } of record.pending.values()) calls.get(message.callId)?.abort()
    return
  }
  if (message.type === 'macos-watch') {
    record.macosWatches.set(message.watchId, watchForMacosAsking(message.asker, message.root))
    return
  }
  if (message.type === 'macos-unwatch') {
    record.macosWatches.get(message.watchId)?.()
    record.macosWatches.delete(message.watchId)
    return
  }
  if (message.type === 'fetch-program') return void fetchFor(record, message)
  const pending = message.id === undefined ? undefined : record.pending.get(message.id)
  switch (message.type) {
    case 'ran':
      return pending?.call.commandRuns?.setRemote(message.rows)
    case 'result':
      return void pending?.sinkDone.then(() => pending.resolve(message.result))
    case 'error':
      return void pending?.sinkDone.then(() => pending.reject(fromWireError(message.error)))
    case 'call':
      return void runProxiedCall(record, pending, message)
    case 'capability':
      return void runProxiedCapability(record, pending, message)
    case 'chunk':
      return passChunk(record, pending, message)
    case 'tree-started':
      record.trees.set(message.pid, pending?.call.treeListener)
      return pending?.call.treeListener?.started(message.pid)
    case 'tree-settled':
      record.trees.delete(message.pid)
      return pending?.call.treeListener?.settled(message.pid)
    case 'instructions-changed':
      return afterOutput(pending, () => noteAgentsInstructions()({ before: message.before, after: message.after }))
    case 'end-programs':
      return void endPrograms(record, pending, message)
  }
}

type Message<Type extends ToMain['type']> = Extract<ToMain, { type: Type }>

/** Passes output to the sink one piece after another. The program that wrote it waits. */
function passChunk(record: WorkerRecord, pending: PendingExec | undefined, { seq, text }: Message<'chunk'>) {
  const acknowledge = () => record.post({ type: 'chunk-ack', seq })
  if (!pending) return acknowledge()
  // If whoever was watching is gone, the command continues.
  afterOutput(pending, () => pending.call.outputSink?.(text))
  pending.sinkDone = pending.sinkDone.then(acknowledge)
}

/** Does something as a part of the call, in the order of its messages and before its result. */
function afterOutput(pending: PendingExec | undefined, work: () => unknown) {
  if (!pending) return
  pending.sinkDone = pending.sinkDone
    .then(() => pending.inContext(work))
    .then(
      () => {},
      (error: unknown) => captureException()(error),
    )
}

/** Runs a main-thread command as a part of the call whose shell used it. */
async function runProxiedCall(record: WorkerRecord, pending: PendingExec | undefined, message: Message<'call'>) {
  const { args, callId, cwd, env, name, stdin } = message
  if (!pending) {
    const error = new Error(`${name}: the shell that ran this has already finished`)
    return record.post({ type: 'call-error', callId, error: toWireError(error) })
  }
  const signal = openCall(pending, callId)
  try {
    const result = await pending.inContext(async () => {
      const shell = await pending.mainBash()
      return shell.exec(name, { args, cwd, env, signal, stdin: Buffer.from(stdin, 'latin1') })
    })
    record.post({ type: 'call-result', callId, result })
  } catch (error) {
    record.post({ type: 'call-error', callId, error: toWireError(error) })
  } finally {
    pending.calls.delete(callId)
  }
}

async function runProxiedCapability(record: WorkerRecord, pending: PendingExec | undefined, message: Message<'capability'>) {
  const { callId, from, request } = message
  const failed = (reason: string): ScriptAnswer => ({ error: { kind: 'failed', message: reason } })
  let reply: ScriptAnswer
  if (!pending) reply = failed('the shell that ran this script has already finished.')
  else {
    const signal = openCall(pending, callId)
    try {
      reply = await pending.inContext(() => pending.answerScript(request, signal, from))
    } catch (error) {
      reply = failed(messageOf(error))
    } finally {
      pending.calls.delete(callId)
    }
  }
  record.post({ type: 'capability-reply', callId, reply })
}

function openCall({ calls, signal }: PendingExec, callId: number): AbortSignal {
  const controller = new AbortController()
  calls.set(callId, controller)
  return signal ? AbortSignal.any([controller.signal, signal]) : controller.signal
}

async function fetchFor(record: WorkerRecord, { name, requestId }: Message<'fetch-program'>) {
  const work = fetchProgram()(name, (line) => record.post({ type: 'fetch-progress', requestId, line }))
  const problem = await work.then(() => undefined, messageOf)
  record.post({ type: 'program-fetched', requestId, ...(problem !== undefined && { problem }) })
}

async function endPrograms(record: WorkerRecord, pending: PendingExec | undefined, { places, requestId }: Message<'end-programs'>) {
  let any = false
  try {
    any = await (pending ? pending.inContext(() => endWhatMayChange(places)) : endWhatMayChange(places))
  } catch (error) {
    captureException()(error)
  }
  record.post({ type: 'programs-ended', requestId, any })
}
