import type { AskOutcome, AskRecord, AnswerReference } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SignInProgress } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { WorkspaceActorRef } from '../../../base/turns/workspace-actor-ref.ts'
import type { ChatAsks } from '../chat-asks.ts'
import type { AskWakes, PageNow } from '../services.ts'
import { closedStage } from '../raise-asks.ts'

/** Shared by the steps that carry out an answer. */
export type Driving = {
  asks: ChatAsks
  wakes: AskWakes
  workspaceRef: WorkspaceActorRef
  pageNow: PageNow
  /** The asks that this process closed. Asks that an earlier process closed but didn't tell the agent of start no turn. */
  closedHere: Set<string>
  now: () => Date
  /** The running looks at the operating system, by ask. */
  looks: Map<string, Promise<void>>
  /** The pending wakes of question sets, by chat and set. */
  setWakes: Map<string, Promise<unknown>>
  /** Announce that a chat asks again, because an answer has waited for too long. */
  expiries: Map<ChatId, NodeJS.Timeout>
  driveAsks: (chatId: ChatId) => Promise<void>
  report: (error: unknown) => void
}

type Closing = {
  answer?: AnswerReference | undefined
  /** The rows of a sign-in card at the time it closes. */
  apps?: SignInProgress
  isStill?: (ask: AskRecord) => boolean
  quiet?: boolean
  woken?: boolean
}

export function closeAsk(
  { asks, closedHere, now }: Driving,
  chatId: ChatId,
  askId: string,
  outcome: AskOutcome,
  { answer, apps, isStill = () => true, quiet, woken }: Closing = {},
): Promise<AskRecord | undefined> {
  const stage = closedStage(outcome, { now: now(), answer, quiet: quiet && true, woken: woken && true })
  return asks.changeAsk(chatId, askId, ({ ask }) => {
    if (ask.stage.is === 'closed' || !isStill(ask)) return undefined
    closedHere.add(askId)
    return { ...ask, ...(apps && { apps }), stage }
  })
}
