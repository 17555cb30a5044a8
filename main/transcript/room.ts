import type { Room } from '../room.ts'
import { createMessageProcedures } from './procedures.ts'
import type { TranscriptReads } from './transcript-reads.ts'
import { followWithWorkSummaries } from './work-summary/follow-with-work-summaries.ts'

export const transcriptRoom = (reads: TranscriptReads) =>
  ({ procedures: { workspace: { message: createMessageProcedures(reads) } }, follows: followWithWorkSummaries }) satisfies Room
