import { z } from 'zod'
import { DeviceIdSchema } from '../../ids/device-id.ts'
import { StoreId, type PartId } from '../../ids/store-id.ts'
import {
  PageSeenSchema,
  PermissionDecisionSchema,
  PermissionOnSchema,
  QuestionAnswerSchema,
  SignInProgressSchema,
  type QuestionAnswer,
} from '../../session-message/data-parts/shared.ts'
import { TimeSchema } from '../../session-message/date.ts'
import { ChooseQuestionSchema } from '../tools/choose.ts'
import { AskerSchema, SystemWaitSchema } from './ask-record.ts'

// An open ask in the form in which windows draw its card. `by` and `computer` are names of computers.

const DrawnAskSchema = z.object({
  id: z.string(),
  /** Whether the ask can be answered on this computer now. */
  answerable: z.boolean(),
  askedAt: TimeSchema,
  askers: z.array(AskerSchema),
  computer: z.string(),
  device: DeviceIdSchema,
  /** Whether this computer raised the ask. */
  here: z.boolean(),
})
/** `taken`: the ask's computer has started to act on the answer. */
const answeredBy = { by: z.string(), taken: z.boolean() }

const PermissionAskSchema = DrawnAskSchema.extend({
  kind: PermissionOnSchema,
  target: z.string(),
  /** The ask is for a single file, not for a folder. */
  isFile: z.literal(true).optional(),
  /** The folder isn't there yet. A yes makes it. */
  isNew: z.literal(true).optional(),
  /** If `target` is a link or is behind one: the real folder, which a yes opens too. */
  leadsTo: z.string().optional(),
  page: PageSeenSchema.optional(),
  programs: z.array(z.string()).optional(),
  status: z.enum(['open', ...SystemWaitSchema.options]),
  /** The person's yes, while the operating system still blocks the app. */
  allowed: PermissionDecisionSchema.exclude(['declined']).optional(),
  answered: z.object({ ...answeredBy, decision: PermissionDecisionSchema }).optional(),
  /** An answer that is too old to act on, so the card asks again. */
  away: z.object({ by: z.string(), decision: PermissionDecisionSchema }).optional(),
  failed: z.object({ decision: PermissionDecisionSchema, message: z.string() }).optional(),
})
export type PermissionAsk = z.infer<typeof PermissionAskSchema>

const QuestionAskSchema = DrawnAskSchema.extend({
  kind: z.literal('question'),
  /** The card's questions in one line. */
  question: z.string(),
  questions: z.array(z.string()),
  card: z.array(ChooseQuestionSchema).optional(),
  held: z.literal(true).optional(),
  messageId: StoreId.MessageSchema,
  answered: z.object({ ...answeredBy, answer: QuestionAnswerSchema }).optional(),
  away: z.object({ by: z.string() }).optional(),
})
export type QuestionAsk = z.infer<typeof QuestionAskSchema>

const SignInAskSchema = DrawnAskSchema.extend({
  kind: z.literal('sign-in'),
  apps: SignInProgressSchema,
  messageId: StoreId.MessageSchema,
  partId: StoreId.PartSchema,
  answered: z.object(answeredBy).optional(),
})
export type SignInAsk = z.infer<typeof SignInAskSchema>

/** What the person answered to a question, while the call that asked doesn't tell it. */
export type GivenOnCard = {
  /** The call that asked. */
  partId: PartId
  answer: QuestionAnswer
  by: string
  /** The computer that has yet to act on the answer. Missing if it never will. */
  awaits?: string
}

export type DrawnAsk = PermissionAsk | QuestionAsk | SignInAsk
