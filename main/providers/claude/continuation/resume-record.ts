import { z } from 'zod'

/** What is kept of a slot's conversation beside Claude Code's own transcript of it. */
export const ResumeRecordSchema = z.object({
  /** The transcript that it names. */
  claudeSessionId: z.uuid(),
  /** The transcript's entry that the slot's last finished step ended on. */
  leaf: z.string().min(1),
  /** The entry at which the slot's current step began. A session that branches off begins there. */
  forkPoint: z.string().min(1).optional(),
  /** What led to the reply that `leaf` ends. */
  seen: z.array(z.string()),
  /** What the conversation holds at `forkPoint`, where that is more than `seen`. */
  seenAtFork: z.array(z.string()).optional(),
  awaitingToolCallIds: z.array(z.string()),
  replyPrint: z.string().optional(),
})
export type ResumeRecord = z.output<typeof ResumeRecordSchema>

/** A slot's record, or in words what is missing: "no resume record". */
export type ReadRecord = { record: ResumeRecord; missing?: undefined } | { record?: undefined; missing: string }
