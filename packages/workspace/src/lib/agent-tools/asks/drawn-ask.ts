import { z } from 'zod'
import { DeviceIdSchema } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import {
  PageSeenSchema,
  PermissionDecisionSchema,
  PermissionOnSchema,
  QuestionAnswerSchema,
  SignInProgressSchema,
} from '../../session-message/data-parts/shared.ts'
import { TimeSchema } from '../../session-message/date.ts'
import { ChooseQuestionSchema } from '../tools/choose.ts'
import { AskerSchema, SystemWaitSchema } from './ask-record.ts'

// A live ask as a window draws its card. `by` and `computer` are names of computers.

const DrawnAskSchema = z.object({
  id: z.string(),
  /** Whether it can be answered on this computer now. */
  answerable: z.boolean(),
  askedAt: TimeSchema,
  askers: z.array(AskerSchema),
  computer: z.string(),
  device: DeviceIdSchema,
  /** Whether this computer owns the ask. */
  here: z.boolean(),
})
/** `taken` is false for an answer that its computer has not come to yet. */
const answeredBy = { by: z.string(), taken: z.boolean() }

const PermissionAskSchema = DrawnAskSchema.extend({
  kind: PermissionOnSchema,
  target: z.string(),
  /** One file is asked for in place of a folder. */
  isFile: z.literal(true).optional(),
  /** Where the folder really is, which a yes opens as well, when `target` is a link or lies behind one. */
  leadsTo: z.string().optional(),
  page: PageSeenSchema.optional(),
  programs: z.array(z.string()).optional(),
  status: z.enum(['open', ...SystemWaitSchema.options]),
  /** The person's yes, while the system keeps the app out. */
  allowed: PermissionDecisionSchema.exclude(['declined']).optional(),
  answered: z.object({ ...answeredBy, decision: PermissionDecisionSchema }).optional(),
  /** Given too long ago to be acted on; the card asks once more. */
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

export type DrawnAsk = PermissionAsk | QuestionAsk | SignInAsk
