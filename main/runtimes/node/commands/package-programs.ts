import { existsSync } from 'node:fs'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { installOutside } from '../outside-install/install-outside.ts'
import { aloneIn } from '../project/lent-store.ts'
import { isName } from '../registry-packages.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import type { Layout, ShellCommand, ShellCommandContext, ShellCommandResult, ShellFileSystem } from '../../../shell/contracts.ts'
import { resolveCommandContext } from '../../../shell/launch/command-context.ts'
import { hostPathArgs } from '../../../shell/launch/host-path-args.ts'
import { execNode } from '../../../shell/launch/node.ts'
import { createPathProgramCommand } from '../../../shell/launch/path-programs/program-command.ts'
import { programsOnPath } from '../../../shell/launch/path-programs/search.ts'
import { readHandoff } from '../../../shell/launch/run-native.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { mxcState } from '../../../shell/sandbox/mxc/state.ts'
import { programCommand } from '../../../shell/commands/app-programs.ts'
import { PNPM_COMMAND } from './pnpm.ts'
import { runAppPnpm } from './run-app-pnpm.ts'
import { dlxInstall, dlxPlan, dlxProgram, programName } from './dlx-plan.ts'

const NPX_COMMAND = 'npx'
const PNPX_COMMAND = 'pnpx'
const PNX_COMMAND = 'pnx'

const ALIASES = [PNPM_COMMAND, NPX_COMMAND, PNPX_COMMAND, PNX_COMMAND]

type Alias = {
  name: string
  chatId: ChatId
  layout: Layout
  /** Converts the arguments to those of pnpm's `dlx`. */
  normalizeArgs?: (args: readonly string[]) => string[]
  /** Prefers the program of a package that is installed in the folder's project. */
  prefersProject?: boolean
  sandboxMakesLinks?: boolean
}

/** Commands that run a package's program without adding it to a project. */
export const packageProgramCommands = (chatId: ChatId, layout: Layout): ShellCommand[] => [
  createDlxAliasCommand({ name: NPX_COMMAND, chatId, layout, normalizeArgs: npxArgs, prefersProject: true }),
  createDlxAliasCommand({ name: PNPX_COMMAND, chatId, layout }),
  createDlxAliasCommand({ name: PNX_COMMAND, chatId, layout }),
]

const createDlxAliasCommand = ({
  chatId,
  layout,
  name,
  normalizeArgs,
  prefersProject,
  sandboxMakesLinks: givenLinks,
}: Alias): ShellCommand =>
  programCommand(name, async (given, context) => {
    const args = normalizeArgs?.(given) ?? given
    const own = await registeredCommandAlias(args, context)
    if (own) return own
    const { env, hostCwd: cwd } = await resolveCommandContext(chatId, context)
    const installed = prefersProject ? await projectProgram(chatId, args, cwd, context.fs) : undefined
    if (installed) return installed(context)
    const [wanted = ''] = args
    if (wanted === '--version' || wanted === '-v') return runAppPnpm(context, { args: ['--version'], chatId, cwd, env })
    // If a version or an option is given, leave it to pnpm to work out what is meant.
    if (prefersProject && fetchesNothing(given) && isName(wanted))
      return { exitCode: 1, stdout: '', stderr: `${name}: ${wanted} is not installed here, and this call is to fetch nothing.\n` }

    // On Windows, programs in the sandbox can't create links.
    const sandboxMakesLinks = givenLinks ?? mxcState() !== 'works'
    const plan = sandboxMakesLinks ? undefined : dlxPlan(args, chatTools(chatId).caches)
    const prepared = plan && dlxInstall(plan, layout, sandboxMakesLinks)
    if (plan && prepared && (prepared.ready || prepared.install)) {
      if (!prepared.ready && prepared.install) {
        const install = { chatId, env, plan: prepared.install, signal: context.signal }
        const result = await aloneIn(install.plan.project, () => installOutside(install), context.signal)
        if (result.exitCode !== 0) return result
      }
      const program = dlxProgram(plan)
      if (program) return execNode({ args: [program, ...hostPathArgs(plan.args)], chatId, context, cwd, env })
      return { exitCode: 1, stdout: '', stderr: `${name}: no program named ${plan.command} in ${plan.packages.join(', ')}.\n` }
    }
    // Without a package name, `npx -c` runs a command line with the project's programs.
    const pnpmArgs = prefersProject && wanted === '-c' ? ['-c', 'exec', ...args.slice(1)] : ['dlx', ...hostPathArgs(args)]
    return runAppPnpm(context, { args: pnpmArgs, chatId, cwd, env, pnpmLogLevel: 'error' })
  })

/** Agents put these names in front of everything, even of the shell's own commands. */
async function registeredCommandAlias(
  [name, ...args]: readonly string[],
  context: ShellCommandContext,
): Promise<ShellCommandResult | undefined> {
  if (name === undefined || ALIASES.includes(name) || !context.getRegisteredCommands().includes(name)) return undefined
  const { cwd, env, signal, stdinHandoff } = context
  const stdin = stdinHandoff === undefined ? context.stdin : await readHandoff(stdinHandoff)
  return context.exec(name, { args, cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) })
}

/** Looks for the program as npx does. A package with the same name as the program may belong to somebody else. */
async function projectProgram(chatId: ChatId, [wanted = '', ...args]: readonly string[], cwd: string, fs: ShellFileSystem) {
  const modules: string[] = []
  for (let folder = cwd; folder !== path.dirname(folder); folder = path.dirname(folder)) modules.push(path.join(folder, 'node_modules'))
  const name = /^@[\w.-]+\/[\w.-]+$/.test(wanted) ? await programOfPackage(wanted, modules, fs) : wanted
  if (!name || !/^\w[\w.-]*$/.test(name)) return undefined
  const folders = modules.map((folder) => path.join(folder, '.bin'))
  const [program] = await programsOnPath(name, { path: folders.join(path.delimiter) })
  if (!program) return undefined
  return (context: ShellCommandContext) => {
    // The program may start others of the project by name.
    const searched = [...folders.filter((folder) => existsSync(folder)).map((folder) => shellPath(folder)), context.env.get('PATH') ?? '']
    const env = new Map([...context.env, ['PATH', searched.join(':')]])
    const inProject = Object.create(context, { env: { value: env } }) as ShellCommandContext
    return createPathProgramCommand(chatId, name, program).execute(args, inProject)
  }
}

/** The program's name in the nearest installed package with this name. */
async function programOfPackage(name: string, modules: readonly string[], fs: ShellFileSystem): Promise<string | undefined> {
  const manifest = modules.map((folder) => path.join(folder, name, 'package.json')).find((file) => existsSync(file))
  // A package that may not be read doesn't count as part of the project.
  const text = manifest && (await fs.readFile(shellPath(manifest)).catch(() => undefined))
  return text ? programName(name, text) : undefined
}

const FETCHES_NOTHING = ['--no', '--no-install']
/** Looks only at options before the program's name. Those after it are the program's own. */
const fetchesNothing = (args: readonly string[]): boolean => {
  const end = args.findIndex((arg) => !arg.startsWith('-') || arg === '--')
  return args.slice(0, end < 0 ? undefined : end).some((arg) => FETCHES_NOTHING.includes(arg))
}

const NPX_ONLY = ['-y', '--yes', '--no', '--no-install', '-q', '--quiet', '--ignore-existing', '--prefer-offline']

/** Drops npx's answers to its own questions, and renames options that pnpm calls something else. */
export function npxArgs(args: readonly string[]): string[] {
  const options: string[] = []
  let index = 0
  for (; args[index]?.startsWith('-'); index++) {
    const arg = args[index]
    if (arg === '--') return [...options, ...args.slice(index + 1)]
    if (arg === '-p' || arg === '--package') options.push(`--package=${args[++index] ?? ''}`)
    else if (arg === '--call') options.push('-c')
    else if (!NPX_ONLY.includes(arg)) options.push(arg)
  }
  return [...options, ...args.slice(index)]
}
