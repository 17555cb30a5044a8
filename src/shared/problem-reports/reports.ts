import { z } from 'zod'
import { ExceptionEventSchema } from './exception-event.ts'

/** A crash or a hang of an earlier run that the person was not yet asked about. */
export const PendingProblemSchema = z.object({
  /** Two problems with the same fingerprint are one. */
  fingerprint: z.string(),
  kind: z.enum(['crash', 'hang']),
  title: z.string(),
  details: z.string(),
  events: z.array(ExceptionEventSchema).optional(),
  count: z.int().positive(),
  firstAt: z.number(),
  lastAt: z.number(),
})
export type PendingProblem = z.infer<typeof PendingProblemSchema>

/** What a problem's report says, as it will be sent. */
export type DescribedProblem = {
  details: string
  events: z.infer<typeof ExceptionEventSchema>[]
  fingerprint?: string
}

const ReportFileSchema = z.object({ content: z.string(), path: z.string() })

/** What goes to the makers: a problem, or feedback. */
export const ReportSchema = z.object({
  /** Sent without the person asking. */
  automatic: z.boolean(),
  kind: z.enum(['crash', 'hang', 'error', 'feedback']),
  /** Where it came from: a screen, a condition that was found, or the place where feedback was asked for. */
  surface: z.string(),
  title: z.string(),
  details: z.string().optional(),
  events: z.array(ExceptionEventSchema).optional(),
  fingerprint: z.string().optional(),
  note: z.string().optional(),
  tag: z.string().optional(),
  files: z.array(ReportFileSchema).optional(),
})
export type Report = z.infer<typeof ReportSchema>

/** One part of what feedback can carry. The person sees its files before they go. */
export const FeedbackItemSchema = z.object({
  id: z.string(),
  kind: z.enum(['writeup', 'chat', 'actions', 'diagnostics']),
  label: z.string(),
  files: z.array(ReportFileSchema.extend({ label: z.string().optional() })),
  events: z.array(ExceptionEventSchema).optional(),
  /** What the files weigh, in UTF-8. */
  bytes: z.number(),
})
export type FeedbackItem = z.infer<typeof FeedbackItemSchema>

/** What was cut from a chat so that it fits a report. */
export type TrimmedChat = { droppedLogs: number; droppedRecords: number }

export type DescribedFeedback = {
  /** Absent when the person did nothing lately. */
  actions?: FeedbackItem
  chat?: { item: FeedbackItem; title: string; trimmed?: TrimmedChat }
  diagnostics: FeedbackItem
}

/** How far back feedback tells what the person did. */
export const FEEDBACK_ACTIONS_MS = 30 * 60_000
