/*
 * Runs a search as one pass from checked arguments to a translated result. Refused options and a
 * missing program end it before any path is resolved. Then `isHeld` picks one of two ways: under a
 * native sandbox the arguments only gain folders that the walk would miss, otherwise closed paths
 * are taken out and exclusion patterns added. Both ways end in the same run, whose output is put
 * into the shell's spelling.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import type { Layout, ShellCommand, ShellCommandContext } from '../../contracts.ts'
import { resolveCommandContext } from '../../launch/command-context.ts'
import { commandResult } from '../../launch/command-result.ts'
import { hostPathArgs } from '../../launch/host-path-args.ts'
import { currentRoute } from '../../launch/program-route.ts'
import { programInput, runNative } from '../../launch/run-native.ts'
import { filterShellOutput } from '../../output/filter-shell-output.ts'
import { shellPath } from '../../paths/spelling.ts'
import { nativeSandboxOff } from '../../sandbox/wrap.ts'
import { noProgram, programCommand, withProgramOpen } from '../app-programs.ts'
import { operandRefusal } from '../operands.ts'
import { deniedFlag } from './denied-flags.ts'
import { withFoldersPastClosedOnes } from './past-closed-folders.ts'
import { RG_DISK_PATH } from './rg-disk-path.ts'
import { withClosedDataLeftOut, withoutClosedOperands } from './unheld-search.ts'

const RG_COMMAND = 'rg'
/** More than anybody reads, and small enough to pass between threads. */
const RG_MAX_STDOUT = 32 * 1024 * 1024
const RG_MAX_STDOUT_ERROR =
  'rg: the search found more than 32 MB of text. Narrow it, count with -c, list files with -l, or send the output to a file.'

/**
 * These go before the agent's arguments, since after a `--` ripgrep would take them for paths.
 * Without `--no-config`, a configuration file could add options that `deniedFlag` never saw.
 */
const FIXED_ARGS = ['--no-config', '--path-separator=/']

/** Searches with the app's ripgrep in the folders that the rules leave open. */
export function createRgCommand({ chatId, layout }: { chatId: ChatId; layout: Layout }): ShellCommand {
  return programCommand(RG_COMMAND, async (given, context) => {
    const failed = (message: string) => ({ exitCode: 2, stdout: '', stderr: `${message}\n` })
    // Letters count only up to one that takes a value: `-nz` yields `-z`, but `-ez` yields
    // nothing, because `z` is the search text there.
    const denied = given.map(deniedFlag).find((flag) => flag !== undefined)
    if (denied) return failed(`rg: ${denied} is not available in this environment because it runs another program.`)
    const program = RG_DISK_PATH
    if (!program) return noProgram(RG_COMMAND)
    const { env, hostCwd } = await resolveCommandContext(chatId, context)
    const isHeld = Boolean(currentCall().nativeReach) && nativeSandboxOff() === undefined
    const hostArgs = hostPathArgs(given)
    const bridged = isHeld ? { args: hostArgs, leftOut: [] } : withoutClosedOperands(hostArgs, layout, hostCwd)
    if ('error' in bridged) return failed(bridged.error)
    const input = programInput(context)
    // The second step gets what the first one kept, so patterns are made only for operands that
    // remain.
    const searched = isHeld
      ? {
          args: withFoldersPastClosedOnes(bridged.args, {
            ...searchIn(layout),
            hostCwd,
            readsStdin: readsStdin(context, input),
          }),
        }
      : withClosedDataLeftOut(bridged.args, layout, hostCwd)
    if ('error' in searched) return failed(searched.error)

    const options = { cancelSignal: context.signal, cwd: hostCwd, env, maxBuffer: RG_MAX_STDOUT, ...input }
    return withProgramOpen(program, () =>
      runNative(context, program, [...FIXED_ARGS, ...searched.args], options, (finished) => {
        // Checked first, so that cut-off output isn't passed on as a complete result.
        if (finished.isMaxBuffer) return failed(RG_MAX_STDOUT_ERROR)
        const result = commandResult(finished, RG_COMMAND, inShellSpelling)
        const told = bridged.leftOut.map((line) => `${line}\n`).join('')
        // If one of two paths was left out and the other had matches, ripgrep's 0 becomes 2, with
        // the matches still in `stdout`.
        return { ...result, stderr: result.stderr + told, exitCode: told ? 2 : result.exitCode }
      }),
    )
  })
}

/**
 * With input and no path on disk, no folders are added, because ripgrep would then search those
 * instead of the input.
 */
const readsStdin = ({ stdinHandoff }: ShellCommandContext, { input }: ReturnType<typeof programInput>) =>
  stdinHandoff !== undefined || input !== undefined || currentRoute().files?.input !== undefined

/**
 * Real paths are needed because they are compared with the real path of the walk. Folders without
 * one are dropped.
 */
const searchIn = (layout: Layout) => ({
  folders: layout.folders.flatMap(({ hostRoot }) => canonicalizeThroughMissing(hostRoot) ?? []),
  isClosed: (hostPath: string) => operandRefusal(layout, shellPath(hostPath)) !== undefined,
})

/** On Windows, found paths start with a drive letter. */
const inShellSpelling = (text: string) =>
  filterShellOutput(
    process.platform === 'win32' ? text.replace(/^([A-Za-z]):(?=\/)/gm, (_, drive: string) => `/${drive.toLowerCase()}`) : text,
    {
      rewriteSeparators: false,
    },
  )
