/*
 * Decides who answers a `du` command line. If the options parse, the operands become host paths
 * and a worker thread measures them and posts back one finished result. If they don't, the
 * computer's own program takes over, provided that a sandbox holds it. Whatever remains goes to
 * the interpreter's version. The worker's message, its failure and an abort compete to settle one
 * promise, and the first of them wins.
 */
import { Worker } from 'node:worker_threads'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { defineCommand, type Layout, type ShellCommand, type ShellCommandResult } from '../../contracts.ts'
import { createPathProgramCommand } from '../../launch/path-programs/program-command.ts'
import { MAX_STDOUT_BYTES } from '../../launch/run-native.ts'
import { shellPath } from '../../paths/spelling.ts'
import { nativeSandboxOff } from '../../sandbox/wrap.ts'
import { appProgram } from '../app-programs.ts'
import { walkBounds } from '../operands.ts'
import { parseDuArgs } from './parse-du-args.ts'
import { resolveOperand, type DuOperand } from './resolve-operand.ts'
import type { DuWalk } from './walk.ts'

const DU_COMMAND = 'du'
/** The exit status of a command that was interrupted. */
const INTERRUPTED = 130

/** Measures folders on the disk directly. The interpreter's own version reads one file after another. */
export function createDuCommand({ chatId, layout }: { chatId: ChatId; layout: Layout }): ShellCommand {
  return defineCommand(DU_COMMAND, async (args, context) => {
    const { cwd, fs, origCommand, signal } = context
    const parsed = parseDuArgs(args)
    // With other options, run the computer's own program, if a sandbox restricts it to what the chat can reach.
    const isHeld = Boolean(currentCall().nativeReach) && nativeSandboxOff() === undefined
    const program = !parsed && isHeld ? await appProgram(DU_COMMAND) : undefined
    if (program) return createPathProgramCommand(chatId, DU_COMMAND, program).execute(args, context)
    const displays = parsed && (parsed.operands.length > 0 ? parsed.operands : ['.'])
    const operands = displays?.map((display) => resolveOperand(layout, display, fs.resolvePath(cwd, shellPath(display))))
    // One operand that comes back undefined hands over the whole line with its arguments
    // unchanged, so a line isn't answered partly here and partly there.
    if (!parsed || !operands?.every((operand) => operand !== undefined))
      return origCommand ? origCommand(args) : { exitCode: 1, stdout: '', stderr: 'du: unsupported arguments\n' }
    return runInWorker(
      {
        bounds: walkBounds(layout),
        maxOutput: MAX_STDOUT_BYTES,
        operands: operands.map(withoutMissing),
        options: parsed.options,
        windows: process.platform === 'win32',
      },
      signal,
    )
  })
}

/**
 * The walk would complain about a missing child and end with status 1, though nobody named that
 * child on the command line.
 */
const withoutMissing = (operand: DuOperand): DuOperand =>
  operand.kind === 'mounts' ? { ...operand, children: operand.children.filter(({ hostPath }) => isThere(hostPath)) } : operand

const DU_WORKER_SOURCE = new URL('./walk-worker.ts', import.meta.url)

export function runInWorker(walk: DuWalk, signal?: AbortSignal): Promise<ShellCommandResult> {
  const interrupted: ShellCommandResult = { exitCode: INTERRUPTED, stdout: '', stderr: '' }
  // A signal that is already aborted doesn't fire `abort` again, so the listener below would never
  // run.
  if (signal?.aborted) return Promise.resolve(interrupted)
  return new Promise((resolve) => {
    const worker = new Worker(DU_WORKER_SOURCE, { workerData: walk })
    const settle = (result: ShellCommandResult) => {
      signal?.removeEventListener('abort', stop)
      resolve(result)
    }
    const stop = () => {
      // This has to come before terminating: the end of the thread emits `exit`, and `fail` would
      // otherwise be able to supply the result.
      settle(interrupted)
      void worker.terminate()
    }
    const fail = () => settle({ exitCode: 1, stdout: '', stderr: 'du: the walk stopped unexpectedly\n' })
    signal?.addEventListener('abort', stop, { once: true })
    worker.once('message', settle)
    worker.once('error', fail)
    // This also fires after a normal finish, when the promise already has its result and `fail`
    // changes nothing. Without it, a thread that ends without a message would leave the command
    // waiting.
    worker.once('exit', fail)
  })
}
