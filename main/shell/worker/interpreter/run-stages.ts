import { readSync } from 'node:fs'
import { writeWhole } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ShellCommand, ShellCommandContext, ShellCommandResult } from '../../contracts.ts'
import { notingInstructions } from '../../file-system/standing-instructions.ts'
import { closeFiles, withRoute, type RouteFiles } from '../../launch/program-route.ts'
import { whyNotOpened, type OpenFile, type Wrote } from '../../launch/redirected-files.ts'
import { dropHandoff } from '../../launch/run-native.ts'
import { hostPathOf } from '../../paths/spelling.ts'
import { pipelineStagesOf, type Stage } from './run-words.ts'

type Answered = ShellCommandResult & { statuses: number[] }
type FindCommand = (name: string, context: ShellCommandContext) => Promise<ShellCommand>

/** Runs the stages encoded by a rewritten script. Each reads the output of the one before. */
export async function runStages(
  args: readonly string[],
  context: ShellCommandContext,
  { find, openFile, wrote }: { find: FindCommand; openFile: OpenFile; wrote: Wrote },
): Promise<Answered> {
  const stages = pipelineStagesOf(args)
  const commands = await Promise.all(stages.map(({ words: [name = ''] }) => find(name, context)))
  const ends: (() => Promise<ShellCommandResult>)[] = []
  let before: ShellCommandResult | undefined
  for (const [index, stage] of stages.entries()) {
    const token = before?.pipeHandoff?.token
    try {
      const given = contextOf(context, stage, before, commands[index + 1]?.acceptsPipeHandoff ?? false)
      const result = await notingInstructions(writtenBy(stage, context), () => runStage(commands[index], stage, given, { openFile, wrote }))
      ends.push(async () => (result.pipeHandoff ? result.pipeHandoff.settle() : result))
      before = result
    } finally {
      // If a command didn't read its input, the previous one must not wait for a reader.
      if (token !== undefined) dropHandoff(token)
    }
  }
  const results = await Promise.all(ends.map((settle) => settle()))
  const statuses = results.map(({ exitCode }) => exitCode)
  const last = results.at(-1) ?? { exitCode: 0, stdout: '', stderr: '' }
  return { ...last, stderr: results.map(({ stderr }) => stderr).join(''), statuses }
}

/** The file that a stage writes directly, past the shell's own disk. */
function writtenBy({ variables }: Stage, { cwd, fs }: ShellCommandContext): string[] {
  const file = variables['>'] ?? variables['>>']
  return file === undefined ? [] : [hostPathOf(fs.resolvePath(cwd, file))]
}

/** Keeps properties lazy that are only read when a command needs them. */
function contextOf(context: ShellCommandContext, { variables }: Stage, before: ShellCommandResult | undefined, offerPipeHandoff: boolean) {
  const { '<': _input, '>': _output, '>>': _appended, ...exported } = variables
  const given = Object.defineProperties({} as ShellCommandContext, Object.getOwnPropertyDescriptors(context))
  if (before) Object.defineProperty(given, 'stdin', { value: before.binaryStdout ?? Buffer.from(before.stdout), configurable: true })
  const token = before?.pipeHandoff?.token
  return Object.assign(given, {
    env: new Map([...context.env, ...Object.entries(exported)]),
    offerPipeHandoff,
    ...(token !== undefined && { stdinHandoff: token }),
  })
}

async function runStage(
  { execute }: ShellCommand,
  { route, variables, words }: Stage,
  context: ShellCommandContext,
  { openFile, wrote }: { openFile: OpenFile; wrote: Wrote },
): Promise<ShellCommandResult> {
  const files: RouteFiles = {}
  const uses = [
    ['<', 'input', 'read'],
    ['>', 'output', 'write'],
    ['>>', 'output', 'append'],
  ] as const
  try {
    for (const [sign, member, use] of uses) {
      const file = variables[sign]
      if (file === undefined) continue
      try {
        files[member] = await openFile(context.fs.resolvePath(context.cwd, file), use)
      } catch (error) {
        return { exitCode: 1, stdout: '', stderr: `bash: ${file}: ${whyNotOpened(error)}\n` }
      }
    }
    const { input } = files
    // For a command that isn't a program and reads its whole input at once.
    if (input !== undefined) Object.defineProperty(context, 'stdin', { get: () => readWhole(input), configurable: true })
    const result = await withRoute({ ...route, files }, () => execute(words.slice(1), context))
    if (files.output === undefined) return result
    writeWhole(files.output, result.binaryStdout ?? Buffer.from(result.stdout))
    return { exitCode: result.exitCode, stdout: '', stderr: result.stderr }
  } finally {
    closeFiles(files)
    const written = variables['>'] ?? variables['>>']
    if (written !== undefined) await wrote(context.fs.resolvePath(context.cwd, written))
  }
}

function readWhole(descriptor: number): Buffer {
  const chunks: Buffer[] = []
  for (let position = 0; ;) {
    const chunk = Buffer.allocUnsafe(1024 * 1024)
    const read = readSync(descriptor, chunk, 0, chunk.length, position)
    if (read === 0) return Buffer.concat(chunks)
    chunks.push(chunk.subarray(0, read))
    position += read
  }
}
