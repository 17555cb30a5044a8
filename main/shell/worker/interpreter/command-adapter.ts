/*
 * Translates calls and results between the app's commands and the interpreter. A context is
 * converted on the way in and a result on the way out, and the reverse happens when a command runs
 * another through `exec` or `origCommand`. The interpreter's side carries bytes as latin1 strings,
 * one character per byte, and the app's side as byte arrays.
 */
import { latin1FromBytes, unsafeBytesFromLatin1, type Command, type ExecResult, type ResolvedCommandContext } from 'just-bash'
import type { ShellCommand, ShellCommandContext, ShellCommandResult } from '../../contracts.ts'
import { EXPORTED_VARIABLE } from './run-words.ts'

/** A command of ours as the interpreter runs it. */
export function toInterpreterCommand({ execute, name }: ShellCommand): Command {
  return { name, execute: async (args, context) => toInterpreterResult(await execute(args, toCommandContext(context))) }
}

export function toCommandContext(context: ResolvedCommandContext): ShellCommandContext {
  const { cwd, exec, exportedEnv = {}, fs, getRegisteredCommands, origCommand, signal } = context
  let input: Uint8Array | undefined
  return {
    cwd,
    env: exportedVariables(exportedEnv, context.env),
    fs,
    // Looked at only when asked for: who reads it takes it from the commands that follow.
    get stdin() {
      // The first read is kept, so asking again gives the same bytes.
      return (input ??= Buffer.from(latin1FromBytes(context.stdin), 'latin1'))
    },
    getRegisteredCommands: () => getRegisteredCommands?.() ?? [],
    async exec(command, { stdin, env, ...options }) {
      if (!exec) throw new Error('This shell runs no further command')
      const given = stdin === undefined ? {} : { stdin: Buffer.from(stdin).toString('latin1'), stdinKind: 'bytes' as const }
      // A given `env` replaces the whole environment instead of adding to it.
      return fromInterpreterResult(await exec(command, { ...options, ...given, ...(env && { env, replaceEnv: true }) }))
    },
    ...(signal && { signal }),
    ...(origCommand && { origCommand: async (args) => fromInterpreterResult(await origCommand(args)) }),
  }
}

function exportedVariables(exported: Record<string, string>, all: ReadonlyMap<string, string>): Map<string, string> {
  const variables = new Map(Object.entries(exported))
  // The variable lists names separated by spaces; their current values override those in
  // `exported`, and names without a value are skipped.
  for (const name of all.get(EXPORTED_VARIABLE)?.split(' ') ?? []) {
    const value = all.get(name)
    if (name && value !== undefined) variables.set(name, value)
  }
  // The list itself is not passed on to commands.
  variables.delete(EXPORTED_VARIABLE)
  return variables
}

export function toInterpreterResult({ binaryStdout, exitCode, stderr, stdout }: ShellCommandResult): ExecResult {
  // An empty byte array still counts as binary, and `stdout` is then ignored.
  if (!binaryStdout) return { exitCode, stderr, stdout, stdoutKind: 'text' }
  return { exitCode, stderr, stdout: Buffer.from(binaryStdout).toString('latin1'), stdoutKind: 'bytes', stdoutEncoding: 'binary' }
}

function fromInterpreterResult({ exitCode, stderr, stdout, stdoutEncoding, stdoutKind }: ExecResult): ShellCommandResult {
  // The encoding decides only if no kind is given.
  const isBytes = stdoutKind === 'bytes' || (stdoutKind === undefined && stdoutEncoding === 'binary')
  return {
    exitCode,
    stderr,
    ...(isBytes ? { stdout: '', binaryStdout: Buffer.from(latin1FromBytes(unsafeBytesFromLatin1(stdout)), 'latin1') } : { stdout }),
  }
}
