import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { unwrap, type Result } from '@tesselwick/shared/result.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { transcriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { answeredLine } from '../../agent/after-turn/answered-line.ts'
import { withoutOuterQuotes } from '@tesselwick/shared/outer-quotes.ts'
import { publisher } from '../../base/publisher.ts'
import { clipLine } from '../chat-markdown/markdown-text.ts'
import type { SessionOfChat, TranscriptReads } from '../transcript-reads.ts'
import type { SummaryRequest } from './ask-summary-model.ts'
import { needsSummary, summaryInput } from './summary-input.ts'

const LONGEST_SUMMARY = 200

type WorkSummaryNeeds = {
  reads: Pick<TranscriptReads, 'transcript'> & { session(of: SessionOfChat): Promise<Result<{ title: string }>> }
  savePart: (part: DataPart<'workSummary'>, chatId: ChatId) => Promise<Result<unknown>>
  askModel: (request: SummaryRequest) => Promise<string | undefined>
}

/** `endedAt` selects the last turn that had begun by then, because the person may have written again since. */
type EndedTurn = SessionOfChat & { endedAt?: Date }
type Summarize = (ended: EndedTurn) => Promise<void>

/**
 * Returns a function that sums up an ended turn's work in one line, if the turn has folded work without one. It throws if the model fails
 * or the line can't be saved.
 */
export function createSummarize({ askModel, reads, savePart }: WorkSummaryNeeds): Summarize {
  const underWay = new Set<string>()

  const readTurns = async ({ chatId, sessionId }: SessionOfChat): Promise<Turn[]> => {
    const read = await reads.transcript({ chatId, sessionId })
    if (!read.ok) return []
    return turnsOf(
      read.value.flatMap((message) => transcriptMessage(message) ?? []),
      { isRunning: false, sessionId },
    )
  }
  const titlesOf = ({ rows }: Turn, chatId: ChatId) =>
    Promise.all(
      rows.flatMap((row) => {
        if (row.kind !== 'task' || row.from || !row.sessionId) return []
        return [reads.session({ chatId, sessionId: row.sessionId }).then((session) => (session.ok ? session.value.title : 'A task'))]
      }),
    )
  const write = async (turn: Turn, { chatId, sessionId }: SessionOfChat) => {
    const reply = turn.replies.at(-1)
    const modelURI = reply?.metadata.aiGatewayModel?.uri
    if (!reply || !modelURI) return
    const prompt = summaryInput(turn, await titlesOf(turn, chatId))
    const words = summaryFrom(await askModel({ chatId, modelURI, prompt, sessionId }))
    if (!words) return
    // The turn may have continued meanwhile, or be gone. The line would then cover only half of its work.
    const now = (await readTurns({ chatId, sessionId })).find(({ id }) => id === turn.id)
    if (!now || now.replies.at(-1)?.id !== reply.id || !needsSummary(now)) return
    const metadata = { id: newPartIn(chatId), createdAt: new Date(), messageId: reply.id, sessionId }
    unwrap(await savePart({ type: 'data-workSummary', data: { words }, metadata }, chatId))
  }

  return async ({ chatId, endedAt = new Date(), sessionId }) => {
    const turn = (await readTurns({ chatId, sessionId })).findLast(({ startedAt }) => startedAt <= endedAt)
    if (!turn || underWay.has(turn.id) || !needsSummary(turn)) return
    underWay.add(turn.id)
    try {
      await write(turn, { chatId, sessionId })
    } finally {
      underWay.delete(turn.id)
    }
  }
}

/** Returns the line in a model's answer, or undefined if there is none. */
export function summaryFrom(answer: string | undefined): string | undefined {
  const line = answeredLine(answer ?? '')
  return line && clipLine(withoutOuterQuotes(line), LONGEST_SUMMARY)
}

/** Sums up every turn when it ends, until the returned function is called. */
export function summarizeEndedTurns(summarize: Summarize, captureException: CaptureException): () => void {
  return publisher.subscribe('session.done', ({ id, sessionId }) => {
    summarize({ chatId: id, endedAt: new Date(), sessionId }).catch((error: unknown) => captureException(error))
  })
}
