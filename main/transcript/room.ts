/*
 * Joins the transcript's procedures and a run follower into one room. The procedures use the reads
 * that the caller passes in, while the follower's summaries read and save through `ChatReads` and
 * `ChatWrites`.
 */
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { Room } from '../room.ts'
import { createMessageProcedures } from './procedures.ts'
import type { TranscriptReads } from './transcript-reads.ts'
import type { RunFollower } from '../agent/session/start-run.ts'
import { captureFor } from '../base/capture-exception.ts'
import { createSummarize, summarizeEndedTurns } from './work-summary/summarize.ts'

export const transcriptRoom = (reads: TranscriptReads) =>
  ({ procedures: { workspace: { message: createMessageProcedures(reads) } }, follows: followWithWorkSummaries }) satisfies Room

/** Sums up each turn's work in one line when the turn ends. */
const followWithWorkSummaries: RunFollower = () => {
  // The module that asks the model is imported only when a summary requests it, so creating the
  // follower doesn't load it.
  const summarize = createSummarize({
    askModel: async (request) => (await import('./work-summary/ask-summary-model.ts')).askSummaryModel(request),
    reads: ChatReads,
    savePart: (part, chatId) => ChatWrites.savePart(part, chatId),
  })
  return summarizeEndedTurns(summarize, captureFor('work-summary'))
}
