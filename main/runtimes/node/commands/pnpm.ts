import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { installedProjectConfig, installOutside, installStore } from '../outside-install/install-outside.ts'
import { installsPackages, pnpmFolderOf, pnpmSubcommandOf, storeUseOf } from '../outside-install/outside-args.ts'
import { chatMayWrite, installFolder, outsidePlan } from '../outside-install/outside-plan.ts'
import { aloneIn, packagesElsewhere, usesOtherStore, withLentStore } from '../project/lent-store.ts'
import { pinnedPackagesSetting } from '../project/pinned-packages.ts'
import { pnpmStore } from '../../../shell/environment/node-tools-env.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import type { Layout, ShellCommand, ShellCommandContext, ShellCommandResult } from '../../../shell/contracts.ts'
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
  programCommand(PNPM_COMMAND, async (given, shell) => {
    const use = storeUseOf(given)
    // Such a run has to be over when the command returns, so nothing else reads its output directly.
    const context = use ? (Object.create(shell, { offerPipeHandoff: { value: false } }) as ShellCommandContext) : shell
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
    const runInside = (pnpmConfig: Record<string, string> = {}) =>
      runAppPnpm(context, { args, chatId, cwd, env: pnpmEnv, pnpmConfig }, (result) => {
        const { binaryStdout, exitCode, stderr, stdout } = result
        const output = () => `${stderr}\n${binaryStdout ? Buffer.from(binaryStdout).toString('latin1') : stdout}`
        const lacksLinks = exitCode !== 0 && installsPackages(args) && LINKS_REFUSED.test(output())
        return withNotes(result, stripped + (lacksLinks ? LINKS_NOTE : ''))
      })
    if (!use) return runInside()

    const project = installFolder(pnpmFolderOf(args, cwd))
    const change = async () => {
      const pinned = pinnedPackagesSetting(project)
      const makesLinks = sandboxMakesLinks ?? mxcState() !== 'works'
      const isBuild = BUILD_SUBCOMMANDS.includes(subcommand)
      const plan = outsidePlan({ args, cwd, layout, sandboxMakesLinks: makesLinks })
      // What was installed outside the sandbox is also built with that store.
      const store = plan || (isBuild && !makesLinks) ? installStore() : pnpmStore(chatTools(chatId))
      const reason = reasonToLeave(project, store, layout)
      if (reason && use === 'read') return runInside()
      if (reason) return { exitCode: 1, stdout: '', stderr: `${PNPM_COMMAND}: ${reason}\n` }
      if (plan) return withNotes(await installOutside({ chatId, env: pnpmEnv, plan, settings: pinned, signal: context.signal }), stripped)
      return withLentStore(project, store, (settings) =>
        runInside({ ...pinned, ...settings, ...(isBuild && installedProjectConfig(project)) }),
      )
    }
    return aloneIn(project, change, context.signal)
  })

/** Why pnpm must not touch a project's modules: it would delete all that it can't change. */
function reasonToLeave(project: string, store: string, layout: Layout): string | undefined {
  if (!usesOtherStore(project, store)) return undefined
  if (!chatMayWrite(layout, project)) return `This chat may not change the packages of ${project}.`
  const elsewhere = packagesElsewhere(project)
  return elsewhere && `The packages of ${project} are in ${elsewhere}, which agents can’t change. Ask the person to run this command.`
}

/** Only for commands that install packages. In other commands, pnpm passes these words on to a script. */
export function withoutGlobalFlags(args: readonly string[]): string[] {
  const end = args.indexOf('--')
  const isOwn = (index: number) => end < 0 || index < end
  return installsPackages(args) ? args.filter((arg, index) => !isOwn(index) || !GLOBAL_FLAGS.includes(arg)) : [...args]
}

const withNotes = (result: ShellCommandResult, notes: string): ShellCommandResult =>
  notes ? { ...result, stderr: `${result.stderr}${result.stderr && !result.stderr.endsWith('\n') ? '\n' : ''}${notes}` } : result
