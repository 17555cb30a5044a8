import { z } from 'zod'
import { DeviceIdSchema } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import {
  AppEventSchema,
  NotOnCardSchema,
  PageSeenSchema,
  PermissionDecisionSchema,
  PermissionOnSchema,
  QuestionAnswerSchema,
  SignInProgressSchema,
} from '../../session-message/data-parts/shared.ts'
import { PermissionAnswerDataPartSchema } from '../../session-message/data-parts/wakes.ts'
import { TimeSchema } from '../../session-message/date.ts'
import { ChooseQuestionSchema } from '../tools/choose.ts'

// What a chat waits on the person for. Any computer may answer an ask, with a record of its own; only
// the ask's own computer carries the answer out and writes the ask again.

/** Why a permission that the person gave still waits: the system keeps the app out, or asks them itself. */
export const SystemWaitSchema = z.enum(['macos-asking', 'macos-private', 'macos-refused', 'windows-blocked'])
export type SystemWait = z.infer<typeof SystemWaitSchema>

/** A session that waits on an ask; it is told apart by its session and its moment together. */
export const AskerSchema = z.object({
  sessionId: StoreId.SessionSchema,
  /** When the session asked, or last joined again. */
  at: TimeSchema,
  /** The call that asked. */
  partId: StoreId.PartSchema.optional(),
  /** What the agent says of its ask, and the card's title for a page. */
  reason: z.string().optional(),
  title: z.string().optional(),
  /** Set when the command itself waits for the answer, and so needs no note of a yes. */
  waits: z.boolean().optional(),
})
export type Asker = z.infer<typeof AskerSchema>

/** Names one answer: no computer gives two at the same moment. */
const AnswerReferenceSchema = z.object({ at: TimeSchema, device: DeviceIdSchema })
export type AnswerReference = z.infer<typeof AnswerReferenceSchema>

const GIVEN = {
  permission: z.object({ kind: z.literal('permission'), decision: PermissionDecisionSchema }),
  question: z.object({ kind: z.literal('question'), answer: QuestionAnswerSchema }),
  signIn: z.object({ kind: z.literal('sign-in'), decision: z.literal('declined') }),
  /** A stop takes sessions off the ask; it is never an answer. */
  stopped: z.object({ kind: z.literal('stopped'), askers: z.array(AskerSchema.pick({ at: true, sessionId: true })) }),
}

/** What a device's answer record says. */
export const AskAnswerGivenSchema = z.discriminatedUnion('kind', [GIVEN.permission, GIVEN.question, GIVEN.signIn, GIVEN.stopped])
export type AskAnswerInput = z.infer<typeof AskAnswerGivenSchema>

/** An answer record as the chat's records fold it. */
export type AskAnswer = AnswerReference & { ask: string; given: AskAnswerInput }

/** An answer that a person gave, with where and when. */
const GivenAnswerSchema = z.discriminatedUnion('kind', [
  GIVEN.permission.extend(AnswerReferenceSchema.shape),
  GIVEN.question.extend(AnswerReferenceSchema.shape),
  GIVEN.signIn.extend(AnswerReferenceSchema.shape),
])
export type GivenAnswer = z.infer<typeof GivenAnswerSchema>

const message = { message: z.string() }
const FailedAnswerSchema = z.discriminatedUnion('kind', [
  GIVEN.permission.extend({ ...AnswerReferenceSchema.shape, ...message }),
  GIVEN.question.extend({ ...AnswerReferenceSchema.shape, ...message }),
  GIVEN.signIn.extend({ ...AnswerReferenceSchema.shape, ...message }),
])

/** What the askers are told once the ask is closed; `left` tells nobody. */
const AskOutcomeSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('left') }),
  z.object({ kind: z.literal('permission'), data: PermissionAnswerDataPartSchema.omit({ ask: true }) }),
  z.object({ kind: z.literal('question'), answer: QuestionAnswerSchema }),
  z.object({
    kind: z.literal('sign-in'),
    events: z.array(AppEventSchema),
    notOnCard: NotOnCardSchema.optional(),
    signIns: SignInProgressSchema.optional(),
  }),
])
export type AskOutcome = z.infer<typeof AskOutcomeSchema>

const AskStageSchema = z.discriminatedUnion('is', [
  z.object({ is: z.literal('open') }),
  /** The person said yes, and the system does not let the app in yet. */
  z.object({
    is: z.literal('waiting'),
    allowed: PermissionDecisionSchema.exclude(['declined']),
    on: SystemWaitSchema,
    answer: AnswerReferenceSchema.optional(),
  }),
  /** The ask's computer is carrying this answer out. */
  z.object({ is: z.literal('taken'), answer: GivenAnswerSchema }),
  z.object({
    is: z.literal('closed'),
    outcome: AskOutcomeSchema,
    /** Missing on asks that closed before this was kept. */
    closedAt: TimeSchema.optional(),
    answer: AnswerReferenceSchema.optional(),
    /** Set once everybody who is to be told was told. */
    woken: z.literal(true).optional(),
    /** Its notes start no turn. */
    quiet: z.literal(true).optional(),
  }),
])
export type AskStage = z.infer<typeof AskStageSchema>

const AskBaseSchema = z.object({
  /** A permission's own id, or the part id of the call that asked. */
  id: z.string(),
  /** When it was first raised. */
  askedAt: TimeSchema,
  askers: z.array(AskerSchema),
  /** The ask's own computer. */
  device: DeviceIdSchema,
  stage: AskStageSchema,
  /** Answers that could not be carried out and are never taken again. */
  spent: z.array(AnswerReferenceSchema).optional(),
  /** The last of them, with what went wrong. */
  failed: FailedAnswerSchema.optional(),
})

/** For a folder, an app of the computer or a tab; sessions that ask for the same thing share it. */
const PermissionAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('permission'),
  on: PermissionOnSchema,
  /** An absolute folder path, an app's name or a tab's id. */
  target: z.string(),
  page: PageSeenSchema.optional(),
  /** Programs that the system blocked in the folder; allowing lets them through. */
  programs: z.array(z.string()).optional(),
})

const QuestionAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('question'),
  questions: z.array(z.string()).min(1),
  /** The questions with their choices. Without it the card is drawn from the call. */
  card: z.array(ChooseQuestionSchema).optional(),
  /** Set while the turn that asked still runs; nobody answers the question before that. */
  held: z.literal(true).optional(),
  messageId: StoreId.MessageSchema,
  partId: StoreId.PartSchema,
  /** The first question of the same turn; they are answered together. */
  set: z.string().optional(),
})

const SignInAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('sign-in'),
  apps: SignInProgressSchema,
  messageId: StoreId.MessageSchema,
  notOnCard: NotOnCardSchema.optional(),
  partId: StoreId.PartSchema,
  /** The person's messages after this one count as written past the card, in place of `messageId`. */
  since: StoreId.MessageSchema.optional(),
})

export const AskRecordSchema = z.discriminatedUnion('kind', [PermissionAskRecordSchema, QuestionAskRecordSchema, SignInAskRecordSchema])
export type AskRecord = z.infer<typeof AskRecordSchema>
export type PermissionAskRecord = z.infer<typeof PermissionAskRecordSchema>
export type QuestionAskRecord = z.infer<typeof QuestionAskRecordSchema>
export type SignInAskRecord = z.infer<typeof SignInAskRecordSchema>
