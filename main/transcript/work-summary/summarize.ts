import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { unwrap, type Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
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

/** `endedAt` names the turn: the last that had begun by then. The person may have written on since. */
type EndedTurn = SessionOfChat & { endedAt?: Date }
type Summarize = (ended: EndedTurn) => Promise<void>

/**
 * Makes what writes down an ended turn's work in one line, where work is folded away that has none yet. It
 * throws when the model fails or the line cannot be saved.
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
    // The turn may have gone on meanwhile, or be gone: the line would tell of half its work.
    const now = (await readTurns({ chatId, sessionId })).find(({ id }) => id === turn.id)
    if (!now || now.replies.at(-1)?.id !== reply.id || !needsSummary(now)) return
    const metadata = { id: StoreId.newPartId(), createdAt: new Date(), messageId: reply.id, sessionId }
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

/** The line in a model's answer, or nothing when there is none. */
export function summaryFrom(answer: string | undefined): string | undefined {
  const line = answeredLine(answer ?? '')
  return line && clipLine(withoutOuterQuotes(line), LONGEST_SUMMARY)
}

/** Has every turn summed up as it ends, until the answered function is called. */
export function summarizeEndedTurns(summarize: Summarize, captureException: CaptureException): () => void {
  return publisher.subscribe('session.done', ({ id, sessionId }) => {
    summarize({ chatId: id, endedAt: new Date(), sessionId }).catch((error: unknown) => captureException(error))
  })
}
