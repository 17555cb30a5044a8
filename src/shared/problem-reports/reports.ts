import { z } from 'zod'
import { ExceptionEventSchema } from './exception-event.ts'

/** A crash or a hang in an earlier run, about which the person hasn't been asked yet. */
export const PendingProblemSchema = z.object({
  /** Problems with the same fingerprint are the same problem. */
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

/** The content of a problem's report, as it will be sent. */
export type DescribedProblem = {
  details: string
  events: z.infer<typeof ExceptionEventSchema>[]
  fingerprint?: string
}

const ReportFileSchema = z.object({ content: z.string(), path: z.string() })

/** What is sent to the developers: a problem, or feedback. */
export const ReportSchema = z.object({
  /** Sent automatically, without a request from the person. */
  automatic: z.boolean(),
  kind: z.enum(['crash', 'hang', 'error', 'feedback']),
  /** The origin of the report: a screen, a condition that was found, or the place where the person started the feedback. */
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

/** A part that feedback can include. The person can view its files before they are sent. */
export const FeedbackItemSchema = z.object({
  id: z.string(),
  kind: z.enum(['writeup', 'chat', 'actions', 'diagnostics']),
  label: z.string(),
  files: z.array(ReportFileSchema.extend({ label: z.string().optional() })),
  events: z.array(ExceptionEventSchema).optional(),
  /** The size of the files in UTF-8. */
  bytes: z.number(),
})
export type FeedbackItem = z.infer<typeof FeedbackItemSchema>

/** What was left out of a chat so that it fits into a report. */
export type TrimmedChat = { droppedLogs: number; droppedRecords: number }

export type DescribedFeedback = {
  /** Missing if the person hasn't done anything recently. */
  actions?: FeedbackItem
  chat?: { item: FeedbackItem; title: string; trimmed?: TrimmedChat }
  diagnostics: FeedbackItem
}

/** How far back feedback includes the person's actions. */
export const FEEDBACK_ACTIONS_MS = 30 * 60_000
