/*
 * Builds the shell for one `bash` call out of a remote shell and a second one on this thread. The
 * remote shell gets a function that creates the second on demand, and the script answers use the
 * same function. The commands for this thread share one set of call details, from which the
 * browser command is also made if there is a browser. The remaining yield time travels as a
 * function, so it is read when needed and not fixed at creation.
 */
import { tellingNodeVersion } from '../../runtimes/node/persons-node.ts'
import { defineCommand, type CallScope, type ShellCommand } from '../../shell/contracts.ts'
import { settingStartersAside } from '../../shell/commands/git/made-repositories.ts'
import { createFgCommand } from '../../shell/commands/job-control/fg.ts'
import { JOBS_COMMAND, listJobs } from '../../shell/commands/job-control/jobs.ts'
import { createKillCommand } from '../../shell/commands/job-control/kill.ts'
import type { createChatShell as CreateChatShell } from '../../shell/worker/chat-shell.ts'
import { createRemoteBash, MAIN_THREAD_COMMANDS } from '../../shell/worker/remote-bash.ts'
import type { ChatShell, ShellOptions } from '../../shell/worker/shell-options.ts'
import { programCommands } from '../command-program/program-commands.ts'
import { createTesselwickCommand } from '../command-program/tesselwick-command.ts'
import { interruptibleWait } from './interruptible-wait.ts'
import { browserOfCalls } from './bash-services.ts'
import { scriptAnswer } from './script-answer.ts'

export const BROWSER_COMMAND = 'agent-browser'

/** The interpreter is slow to load, and only the commands below need it on this thread. */
const createChatShell: typeof CreateChatShell = async (...given) =>
  (await import('../../shell/worker/chat-shell.ts')).createChatShell(...given)

/** Creates the shell of one `bash` call. Commands that need the chat's records run on this thread, in a shell of their own. */
export function callShell(options: ShellOptions, remainingYieldMs: () => number): ChatShell {
  // Holds the promise and not the finished shell, so overlapping requests share one creation. A
  // creation that fails is kept too, and later requests get the same error.
  let shell: Promise<ChatShell> | undefined
  const mainShell = () => (shell ??= createChatShell(options, { commands: mainThreadCommands(options, remainingYieldMs) }))
  const remote = createRemoteBash(options, {
    mainCommands: MAIN_THREAD_COMMANDS,
    mainShell,
    answerScript: scriptAnswer(options, mainShell, remainingYieldMs),
  })
  return settingStartersAside(tellingNodeVersion(remote, options), options, () => remainingYieldMs() === 0)
}

function mainThreadCommands(
  { chatId, layout, model, partId, role = 'task', sessionId }: ShellOptions,
  remainingYieldMs: () => number,
): ShellCommand[] {
  const own = { chatId, layout, remainingYieldMs, role, sessionId, ...(model && { model }), ...(partId && { partId }) }
  // Undefined when there is no browser. Then `scope` has no `runBrowser`, and `noBrowser` answers
  // the command instead.
  const browser = browserOfCalls()?.command(own)
  const scope: CallScope = {
    ...own,
    ...(browser && {
      // Each run gets a new shell with the browser command passed in, and the arguments go as a
      // list beside the command name. `stdin` is compared with undefined so that empty input is
      // still handed on.
      runBrowser: async ({ args, signal, stdin }) => {
        const shell = await createChatShell({ chatId, layout, sessionId }, { commands: [browser] })
        return shell.exec(BROWSER_COMMAND, {
          args,
          ...(signal && { signal }),
          ...(stdin !== undefined && { stdin: Buffer.from(stdin) }),
        })
      },
    }),
  }
  return [
    createTesselwickCommand(programCommands(scope)),
    browser ?? noBrowser,
    createFgCommand({ interruptibleWait, remainingYieldMs, sessionId }),
    createKillCommand({ sessionId }),
    defineCommand(JOBS_COMMAND, async (args) => ({ exitCode: 0, stdout: await listJobs(args, sessionId), stderr: '' })),
  ]
}

/**
 * Keeps the command name defined without a browser, so the model reads an explanation along with
 * the failure.
 */
const noBrowser = defineCommand(BROWSER_COMMAND, async () => ({
  exitCode: 1,
  stdout: '',
  stderr: `${BROWSER_COMMAND}: this build of Tesselwick has no browser for you to use. Don't look for another one; say what you could not look at.\n`,
}))
