import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Layout, ShellCommand, ShellCommandContext } from '../../contracts.ts'
import { resolveCommandContext } from '../../launch/command-context.ts'
import { commandResult } from '../../launch/command-result.ts'
import { hostPathArgs } from '../../launch/host-path-args.ts'
import { programInput, runNative } from '../../launch/run-native.ts'
import { collapseProgress, filterShellOutput } from '../../output/filter-shell-output.ts'
import { canonicalPathInChat } from '../../paths/layout.ts'
import { pathRefusal } from '../../paths/refusals.ts'
import { gitFolder, repositoryAround } from '../../paths/repositories.ts'
import { shellPath } from '../../paths/spelling.ts'
import { gitBinaryPath, noProgram, programCommand } from '../app-programs.ts'
import { operandRefusal } from '../operands.ts'
import { mayChange } from './change-repositories.ts'
import { readGitLine, type GitLine, type PathValue } from './command-line.ts'
import { makeRepository, MAKING, workInRepository, type GitStart } from './work-in-repository.ts'

const GIT_COMMAND = 'git'

/** Settings for every run. They override those of the repository. Automatic packing is off, because it would continue after the run. */
const FORCED_CONFIG = [
  'credential.helper=',
  'core.askPass=',
  'core.fsmonitor=false',
  'core.pager=cat',
  'gc.auto=0',
  'protocol.ext.allow=never',
]

/** git without the person's configuration and credentials, limited to the folders that the chat can reach. */
export function createGitCommand({ chatId, layout }: { chatId: ChatId; layout: Layout }): ShellCommand {
  return programCommand(GIT_COMMAND, async (given, context) => {
    const failed = (message: string) => ({ exitCode: 1, stdout: '', stderr: `git: ${message}\n` })
    const { env: shellEnv, hostCwd } = await resolveCommandContext(chatId, context)
    const line = readGitLine(hostPathArgs(given), { cwd: hostCwd, isThere })
    // The variables would override this setting.
    const takesTexts = line.before.some((word) => /^core\.editor=(?:true|:)$/i.test(word))
    const env = takesTexts ? { ...shellEnv, GIT_EDITOR: ':', GIT_SEQUENCE_EDITOR: ':' } : shellEnv
    const refusal =
      line.refusal ?? (line.kind === 'reads' ? readRefusal(layout, line.paths) : writeRefusal(layout, line)) ?? escapingPath(layout, line)
    if (refusal) return failed(refusal)
    const program = await gitBinaryPath()
    if (!program) return noProgram(GIT_COMMAND)
    const start: GitStart = (args, { forRun = [], input, isAlone = false, variables = env } = {}) =>
      runNative(
        // Wait until git has ended, before another command can start.
        isAlone ? (Object.create(context, { offerPipeHandoff: { value: false } }) as ShellCommandContext) : context,
        program,
        [...[...FORCED_CONFIG, ...forRun].flatMap((setting) => ['-c', setting]), ...args],
        {
          cancelSignal: context.signal,
          cwd: hostCwd,
          env: variables,
          ...(input === undefined ? programInput(context) : { input: Buffer.from(input) }),
        },
        (finished) => commandResult(finished, GIT_COMMAND, (text) => filterShellOutput(withoutStatPadding(collapseProgress(text)))),
      )
    const plainArgs = [...line.before, ...(line.subcommand ? [line.subcommand] : []), ...line.rest]
    // A command that only reads must not write to the index.
    if (line.kind === 'reads') return start(['--no-optional-locks', ...plainArgs])
    const repository = line.gitDir === undefined ? repositoryAround(line.folder) : gitFolder(line.gitDir)
    if (MAKING.has(line.subcommand)) return makeRepository(layout, line, () => start(plainArgs, { isAlone: true }))
    if (line.kind === 'other' || !repository || !mayChange(layout.rules, repository)) return start(plainArgs)
    return workInRepository({ env, layout, line, repository, start, ...(context.signal && { signal: context.signal }) })
  })
}

/** For a closed file, git itself only says that it couldn't be accessed. */
const readRefusal = (layout: Layout, paths: readonly PathValue[]) =>
  paths.map(({ hostPath }) => operandRefusal(layout, shellPath(hostPath), { follow: true })).find((refusal) => refusal !== undefined)

/** Judges paths both as written and with links followed, like all other changes. */
function writeRefusal(layout: Layout, { folder, paths }: GitLine): string | undefined {
  const judged = [{ hostPath: folder, isFolder: true }, ...paths.filter(({ isSource }) => !isSource)]
  const unreadable = readRefusal(
    layout,
    paths.filter(({ isSource }) => isSource),
  )
  if (unreadable) return unreadable
  for (const { hostPath, isFolder } of judged) {
    const real = canonicalPathInChat(layout, hostPath)
    for (const place of new Set([hostPath, real ?? hostPath])) {
      const refusal = pathRefusal(layout, shellPath(place), 'write', { isDirectory: isFolder })
      if (refusal) return `git may only read here (log, show, diff, blame, status, and the other commands that write nothing). ${refusal}`
    }
  }
  return undefined
}

/** Means "no file" in a comparison of two files. */
const NOWHERE = '/dev/null'

function escapingPath(layout: Layout, { paths }: GitLine): string | undefined {
  const reached = [layout.chat, ...layout.folders, ...layout.temp, ...layout.skills].map(({ hostRoot }) => hostRoot)
  const escaping = paths.find(({ hostPath }) => hostPath !== NOWHERE && !reached.some((folder) => isAtOrIn(folder, hostPath)))
  return (
    escaping &&
    `${escaping.value} points outside your work folder and every folder you reach. git can only operate on repositories inside those.`
  )
}

/** Removes the spaces that align the columns of `--stat`. A model doesn't need them. */
export const withoutStatPadding = (text: string): string =>
  text.includes(' | ') ? text.replace(/^( \S.*?) +\| +(?=(?:\d+(?: [+-]*)?|Bin\b.*)$)/gm, '$1 | ') : text
