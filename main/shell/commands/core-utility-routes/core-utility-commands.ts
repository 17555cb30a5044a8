import { existsSync } from 'node:fs'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getCommandNames } from 'just-bash'
import { currentCall } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { defineCommand, type Layout, type ShellCommand, type ShellCommandContext, type ShellCommandResult } from '../../contracts.ts'
import { resolveCommandContext } from '../../launch/command-context.ts'
import { commandResult } from '../../launch/command-result.ts'
import { hostPathArgs } from '../../launch/host-path-args.ts'
import {
  unsandboxedEnv,
  unsandboxedRun,
  uutilsBinaryReviewed,
  type CoreUtilityRoute,
  type UnsandboxedRun,
} from '../../launch/outside-sandbox/core-utilities.ts'
import { programInput, runNative } from '../../launch/run-native.ts'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'
import { shellPath } from '../../paths/spelling.ts'
import { withProgramOpen } from '../app-programs.ts'
import { findNamingItsPrograms, quietRefusedFolders, startedByFind } from './find.ts'
import { operandRefusals } from './operand-refusals.ts'
import { CORE_UTILITY_ROUTES } from './routes.ts'
import { coreutilsLinks, startingProgramsEnv } from './starting-programs.ts'

type CoreUtilityParts = {
  chatId: ChatId
  layout: Layout
  isReviewed?: (program: string) => boolean
}

/** The commands that run the app's core utilities. If those are missing, the interpreter's own commands are used. */
export function coreUtilityCommands(parts: CoreUtilityParts): ShellCommand[] {
  const { uutilsDir } = getWorkspaceConfig()
  if (!uutilsDir) return []
  return CORE_UTILITY_ROUTES.flatMap((route) => {
    const program = path.join(uutilsDir, process.platform === 'win32' ? `${route.binary}.exe` : route.binary)
    return existsSync(program) ? [coreUtilityCommand(route, program, parts)] : []
  })
}

const isStarter = ({ binary }: CoreUtilityRoute) => binary === 'find' || binary === 'xargs'

function coreUtilityCommand(
  route: CoreUtilityRoute,
  program: string,
  { chatId, isReviewed = (binary) => uutilsBinaryReviewed(binary), layout }: CoreUtilityParts,
): ShellCommand {
  const { binary, name } = route
  const utility = binary === 'coreutils' || binary === 'diffutils' ? [name] : []

  async function execute(args: string[], context: ShellCommandContext): Promise<ShellCommandResult> {
    // A program can't start commands that exist only in this shell.
    if (isStarter(route) && context.origCommand && startsCommandOfApp(route, args, context)) return context.origCommand(args)
    const resolvePath = (given: string) => context.fs.resolvePath(context.cwd, given)
    const refusals = operandRefusals({ route, args, layout, resolvePath })
    if (refusals.length > 0) return { exitCode: 2, stdout: '', stderr: refusals.map(({ message }) => `${message}\n`).join('') }

    const { env, hostCwd } = await resolveCommandContext(chatId, context)
    const { nativeReach } = currentCall()
    const outside = nativeReach ? await unsandboxedRun({ route, args, program, context, layout, resolvePath, isReviewed }) : undefined
    const place = outside
      ? {
          // The agent's folder could contain files that the program would load.
          cwd: path.dirname(program),
          env: unsandboxedEnv(env),
          mayRunOutside: () => route.outsideSandbox ?? isReviewed(program),
          ...(outside.fd !== undefined && { stdinFd: outside.fd }),
        }
      : { cwd: hostCwd, env: isStarter(route) ? startingProgramsEnv(env, { links: await windowsLinks() }) : env }
    const given = outside?.args ?? (await insideArgs(route, hostPathArgs(args), place.env))
    const options = { cancelSignal: context.signal, ...programInput(context), ...place }
    return withProgramOpen(program, () =>
      runNative(context, program, [...utility, ...given], options, (finished) => {
        const result = commandResult(finished, name)
        const isClosed = (folder: string) =>
          reachOf(layout.rules, pathOutOfSandbox(path.resolve(hostCwd, folder)), 'list').level !== 'allow'
        if (binary === 'find') return { ...result, stderr: quietRefusedFolders({ stderr: result.stderr, isClosed, spell: shellPath }) }
        return outside ? withFixup(result, outside) : result
      }),
    )
  }

  return defineCommand(name, execute, { acceptsPipeHandoff: !isStarter(route), program: 'utility' })
}

const windowsLinks = async () => (process.platform === 'win32' ? coreutilsLinks() : undefined)

/** Windows first looks for a program in the folder of `find` itself. */
async function insideArgs({ binary }: CoreUtilityRoute, args: string[], env: Record<string, string | undefined>): Promise<string[]> {
  if (binary !== 'find' || process.platform !== 'win32') return args
  const searchPath = Object.entries(env).find(([name]) => name.toUpperCase() === 'PATH')?.[1]
  return findNamingItsPrograms(args, { path: searchPath ?? '' })
}

const INTERPRETERS_OWN = new Set<string>(getCommandNames())

function startsCommandOfApp({ binary }: CoreUtilityRoute, args: string[], { getRegisteredCommands }: ShellCommandContext): boolean {
  const started = binary === 'xargs' ? [scanXargs(args).command] : startedByFind(args).map((at) => args[at])
  const apps = new Set(getRegisteredCommands().filter((name) => !INTERPRETERS_OWN.has(name)))
  return started.some((name) => name !== undefined && apps.has(name))
}

/** `wc` doesn't print the name of a file that it read as standard input. */
function withFixup(result: ShellCommandResult, { fixup, operand }: UnsandboxedRun): ShellCommandResult {
  if (fixup !== 'wcAppendName' || !operand) return result
  const named = (text: string) => text.replace(/\n$/, ` ${operand.replaceAll('$', '$$$$')}\n`)
  const { binaryStdout, stdout } = result
  return {
    ...result,
    ...(binaryStdout ? { binaryStdout: Buffer.from(named(Buffer.from(binaryStdout).toString())) } : { stdout: named(stdout) }),
  }
}

type XargsLine = {
  parallel: boolean
  command?: string
  commandAt?: number
}

const LONG_WITH_VALUE = new Set(['--arg-file', '--delimiter', '--max-args', '--max-chars', '--process-slot-var'])

/** Parses an `xargs` command line up to the program to start. */
export function scanXargs(args: readonly string[]): XargsLine {
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    if (argument === '--') return commandIn(args, at + 1)
    if (!/^-./s.test(argument)) return commandIn(args, at)
    if (/^--max-procs(?:=|$)/.test(argument)) return { parallel: true }
    if (argument.startsWith('--')) {
      if (LONG_WITH_VALUE.has(argument)) at++
      continue
    }
    // The first letter that can have a value ends the group.
    const [, letter, rest] = /^-[^PadEILnseil]*(.)(.*)$/s.exec(argument) ?? []
    if (letter === 'P') return { parallel: true }
    if (letter && 'adEILns'.includes(letter) && !rest) at++
  }
  return { parallel: false }
}

const commandIn = (args: readonly string[], at: number): XargsLine =>
  at < args.length ? { parallel: false, command: args[at], commandAt: at } : { parallel: false }
