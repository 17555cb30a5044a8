import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { runPnpmCommand } from '../../node-runs.ts'
import { installedProjectConfig, installOutside, needsInstallFirst } from '../outside-install/install-outside.ts'
import { installsPackages, pnpmSubcommandOf } from '../outside-install/outside-args.ts'
import { outsidePlan, projectFolder } from '../outside-install/outside-plan.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import type { Layout, ShellCommand, ShellCommandResult } from '../../../shell/contracts.ts'
import { programSearchPath, resolveCommandContext } from '../../../shell/launch/command-context.ts'
import { hostPathArgs } from '../../../shell/launch/host-path-args.ts'
import { mxcState } from '../../../shell/sandbox/mxc/state.ts'
import { programCommand } from '../../../shell/commands/app-programs.ts'
import { runAppPnpm } from './run-app-pnpm.ts'

export const PNPM_COMMAND = 'pnpm'

const REFUSED = new Map([
  ['env', 'The Node.js version is managed by the sandbox and cannot be changed.'],
  ['setup', 'Shell profile changes are not supported in a sandboxed task.'],
])

const GLOBAL_FLAGS = ['--global', '-g']
const GLOBAL_NOTE = `The --global / -g flag was stripped. Global installs are not supported in this environment.
Packages must be installed locally with \`pnpm add <package>\`.
The command was re-run without the flag.
`

/** These run the scripts of packages that are already installed. */
const BUILD_SUBCOMMANDS = ['approve-builds', 'rb', 'rebuild']

const LINKS_REFUSED = /EPERM.*symlink/
const LINKS_NOTE =
  'The sandbox here does not let pnpm make the links this install needs. Only installs of npm registry packages work: no file:, link:, git or workspace dependencies, pnpmfiles, or project .npmrc, and only common options (-D, -E, -O, --save-peer, --frozen-lockfile, --prod, --offline).\n'

/** The app's own pnpm, in the chat's sandbox. */
export const createPnpmCommand = (chatId: ChatId, layout: Layout, sandboxMakesLinks?: boolean): ShellCommand =>
  programCommand(PNPM_COMMAND, async (given, context) => {
    const { env, hostCwd: cwd } = await resolveCommandContext(chatId, context)
    if (given[0] === 'exec') return runAppPnpm(context, { args: given, chatId, cwd, env })
    const subcommand = pnpmSubcommandOf(given) ?? ''
    const refusal = REFUSED.get(subcommand)
    if (refusal)
      return { exitCode: 1, stdout: '', stderr: `${PNPM_COMMAND}: ${subcommand} is not available in this environment. ${refusal}\n` }

    const args = hostPathArgs(withoutGlobalFlags(given))
    const stripped = args.length < given.length ? GLOBAL_NOTE : ''
    // An install must not use programs that the agent has put on its PATH.
    const pnpmEnv = { ...env, PATH: programSearchPath({}) }
    const plan = outsidePlan({ args, cwd, layout, sandboxMakesLinks: sandboxMakesLinks ?? mxcState() !== 'works' })
    if (plan) {
      const result = await installOutside({ chatId, env: pnpmEnv, plan, signal: context.signal })
      return withNotes(result, stripped)
    }
    if (needsInstallFirst(args, projectFolder(cwd), chatTools(chatId).caches)) {
      const reinstalled = await runPnpmCommand({
        args: ['install'],
        chatId,
        cwd,
        env: pnpmEnv,
        ...(context.signal && { signal: context.signal }),
      })
      if (reinstalled.exitCode !== 0) return withNotes(reinstalled, stripped)
    }
    const pnpmConfig = BUILD_SUBCOMMANDS.includes(subcommand) ? installedProjectConfig(projectFolder(cwd)) : undefined
    return runAppPnpm(context, { args, chatId, cwd, env: pnpmEnv, pnpmConfig }, (result) => {
      const { binaryStdout, exitCode, stderr, stdout } = result
      const output = () => `${stderr}\n${binaryStdout ? Buffer.from(binaryStdout).toString('latin1') : stdout}`
      const lacksLinks = exitCode !== 0 && installsPackages(args) && LINKS_REFUSED.test(output())
      return withNotes(result, stripped + (lacksLinks ? LINKS_NOTE : ''))
    })
  })

/** Only for commands that install packages. In other commands, pnpm passes these words on to a script. */
export function withoutGlobalFlags(args: readonly string[]): string[] {
  const end = args.indexOf('--')
  const isOwn = (index: number) => end < 0 || index < end
  return installsPackages(args) ? args.filter((arg, index) => !isOwn(index) || !GLOBAL_FLAGS.includes(arg)) : [...args]
}

const withNotes = (result: ShellCommandResult, notes: string): ShellCommandResult =>
  notes ? { ...result, stderr: `${result.stderr}${result.stderr && !result.stderr.endsWith('\n') ? '\n' : ''}${notes}` } : result
