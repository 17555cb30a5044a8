import { answerChannel } from '../capabilities/answer-channel.ts'
import type { RunBrowser } from '../../shell/contracts.ts'
import type { AnswerScript } from '../../shell/launch/script-channel.ts'
import type { ChatShell, ShellOptions } from '../../shell/worker/shell-options.ts'

const BROWSER_COMMAND = 'agent-browser'

/** Answers the requests of scripts in one `bash` call. Set up at the first request, so that the call's rules are read only once. */
export function scriptAnswer(options: ShellOptions, mainBash: () => Promise<ChatShell>, remainingYieldMs: () => number): AnswerScript {
  let answer: AnswerScript | undefined
  const { chatId, layout, model, partId, role = 'task', sessionId } = options
  const runBrowser: RunBrowser = async ({ args, signal, stdin }) =>
    (await mainBash()).exec(BROWSER_COMMAND, { args, ...(signal && { signal }), ...(stdin !== undefined && { stdin: Buffer.from(stdin) }) })
  return async (request, signal, from) => {
    answer ??= answerChannel({
      chatId,
      layout,
      role,
      sessionId,
      ...(model && { model }),
      ...(partId && { partId }),
      remainingYieldMs,
      runBrowser,
    })
    return answer(request, signal, from)
  }
}
