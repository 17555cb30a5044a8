import path from 'node:path'
import { answerChannel } from '../capabilities/answer-channel.ts'
import type { RunBrowser } from '../../shell/contracts.ts'
import { RemovalRequestSchema } from '../../shell/launch/removals.ts'
import type { AnswerScript } from '../../shell/launch/script-channel.ts'
import { trashRemoved } from './bash-services.ts'
import { placesBeforeMoves } from './originals/file-holder.ts'
import { SKIPPED } from './touches/the-work.ts'
import type { ChatShell, ShellOptions } from '../../shell/worker/shell-options.ts'

const BROWSER_COMMAND = 'agent-browser'

/** Whether installers and build tools fill a folder, and can do so again. */
const isMade = (place: string) => place.split(path.sep).some((name) => SKIPPED.has(name))

/** Answers the requests of scripts in one `bash` call. Set up at the first request, so that the call's rules are read only once. */
export function scriptAnswer(options: ShellOptions, mainBash: () => Promise<ChatShell>, remainingYieldMs: () => number): AnswerScript {
  let answer: AnswerScript | undefined
  const { chatId, layout, model, partId, role = 'task', sessionId } = options
  const runBrowser: RunBrowser = async ({ args, signal, stdin }) =>
    (await mainBash()).exec(BROWSER_COMMAND, { args, ...(signal && { signal }), ...(stdin !== undefined && { stdin: Buffer.from(stdin) }) })
  const trash = trashRemoved()?.({ chatId, sessionId })
  return async (request, signal, from) => {
    const removes = RemovalRequestSchema.safeParse(request).data?.removes
    if (removes) {
      const places = removes.filter((place) => !isMade(place))
      const removals = (await trash?.(places, await placesBeforeMoves(places)))?.values()
      return { result: removes.map((place) => (isMade(place) ? 'left' : (removals?.next().value ?? 'left'))) }
    }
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
