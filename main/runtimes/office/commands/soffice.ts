/*
 * Offers LibreOffice's own command line as a shell command. A call first gets an install from
 * `provideOffice`, then resolves the environment and the working folder, checks the folder for
 * temporary files and only then starts the program. The early exits share `failure`, which answers
 * with exit code 1 and one line on stderr.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { officeUnavailable } from '../ensure-office.ts'
import { runSoffice, withoutStartNoise } from '../run-soffice.ts'
import { defineCommand, type Layout, type ShellCommand } from '../../../shell/contracts.ts'
import { resolveCommandContext } from '../../../shell/launch/command-context.ts'
import { commandResult } from '../../../shell/launch/command-result.ts'
import { hostPathArgs } from '../../../shell/launch/host-path-args.ts'
import { unsandboxedOperandRefusal } from '../../../shell/paths/refusals.ts'
import { pathOutOfSandbox } from '../../../shell/paths/sandbox-paths.ts'
import { hostPathOf, shellPath } from '../../../shell/paths/spelling.ts'
import { provideOffice } from './provide-office.ts'

const SOFFICE_COMMAND = 'soffice'

/** LibreOffice's own command line. Each run gets its own profile. */
export const createSofficeCommand = (chatId: ChatId, layout: Layout): ShellCommand =>
  defineCommand(SOFFICE_COMMAND, async (args, context) => {
    const failure = (stderr: string) => ({ exitCode: 1, stdout: '', stderr: `${stderr}\n` })
    const office = await provideOffice(context.signal)
    // The shared message starts with `office:`, which is replaced so that the answer names the
    // command that was typed.
    if ('reason' in office) return failure(officeUnavailable(office.reason).replace(/^office:/, `${SOFFICE_COMMAND}:`))
    const { env, hostCwd } = await resolveCommandContext(chatId, context)
    // An empty TMPDIR counts as unset, hence `||` and not `??`.
    const tempRoot = pathOutOfSandbox(env['TMPDIR'] || hostPathOf('/tmp'))
    // The profile is created there outside the sandbox, so check the rules first.
    const refusal = unsandboxedOperandRefusal(layout, shellPath(tempRoot), 'write')
    if (refusal) return failure(`${SOFFICE_COMMAND}: ${refusal}`)
    const finished = await runSoffice(office, hostPathArgs(args), {
      cwd: hostCwd,
      env: { ...getWorkspaceConfig().nodeExecEnv, ...env },
      signal: context.signal,
      tempRoot,
    })
    // LibreOffice reports a document that is closed to the agent as missing. Check the rules to say why.
    if (finished.exitCode !== 0 && !context.signal?.aborted) {
      // This also picks up option values such as the `pdf` after `--convert-to`. That does no
      // harm, because the answers of `exists` are not used; the calls are made for the rules they
      // run into.
      const operands = args.filter((arg) => !arg.startsWith('-'))
      await Promise.all(operands.map((arg) => context.fs.exists(context.fs.resolvePath(context.cwd, shellPath(arg)))))
    }
    return commandResult({ ...finished, stderr: withoutStartNoise(finished.stderr) }, SOFFICE_COMMAND)
  })
