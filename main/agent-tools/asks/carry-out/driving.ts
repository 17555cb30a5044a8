import type { AskOutcome, AskRecord, AnswerReference } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WorkspaceActorRef } from '../../../base/workspace-actor-ref.ts'
import type { ChatAsks } from '../chat-asks.ts'
import type { AskWakes, PageNow } from '../neighbours.ts'
import { closedStage } from '../raise-asks.ts'

/** What the steps of carrying out an answer share. */
export type Driving = {
  asks: ChatAsks
  wakes: AskWakes
  workspaceRef: WorkspaceActorRef
  pageNow: PageNow
  /** Asks that closed before it are told without starting a turn. */
  launchedAt: Date
  now: () => Date
  /** The looks at the system under way, by ask. */
  looks: Map<string, Promise<void>>
  /** The wakes of question sets on their way, by chat and set. */
  setWakes: Map<string, Promise<unknown>>
  driveAsks: (chatId: ChatId) => Promise<void>
  report: (error: unknown) => void
}

type Closing = { answer?: AnswerReference | undefined; quiet?: boolean; woken?: boolean; isStill?: (ask: AskRecord) => boolean }

/** Closes an ask, unless it is closed by then. */
export function closeAsk(
  { asks, now }: Driving,
  chatId: ChatId,
  askId: string,
  outcome: AskOutcome,
  { answer, isStill = () => true, quiet, woken }: Closing = {},
): Promise<AskRecord | undefined> {
  const stage = closedStage(outcome, { now: now(), answer, quiet: quiet && true, woken: woken && true })
  return asks.changeAsk(chatId, askId, ({ ask }) => (ask.stage.is !== 'closed' && isStill(ask) ? { ...ask, stage } : undefined))
}
