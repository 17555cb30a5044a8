import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { RunFollower } from '../../agent/session/start-run.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { askSummaryModel } from './ask-summary-model.ts'
import { createSummarize, summarizeEndedTurns } from './summarize.ts'

/** Has the work of every turn summed up in one line as the turn ends. */
export const followWithWorkSummaries: RunFollower = () => {
  const summarize = createSummarize({
    askModel: askSummaryModel,
    reads: ChatReads,
    savePart: (part, chatId) => ChatWrites.savePart(part, chatId),
  })
  return summarizeEndedTurns(summarize, captureFor('work-summary'))
}
