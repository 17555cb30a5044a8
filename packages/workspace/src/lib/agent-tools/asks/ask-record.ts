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

// A chat's asks. Any computer may answer one, by writing a record of its own. Only the computer that raised the ask acts on the answer and
// updates the ask.

/** Why a permission that the person gave isn't in effect yet: the operating system blocks the app or is asking the person itself. */
export const SystemWaitSchema = z.enum(['macos-asking', 'macos-private', 'macos-refused', 'windows-blocked'])
export type SystemWait = z.infer<typeof SystemWaitSchema>

/** A session that waits on an ask. `sessionId` and `at` identify it together. */
export const AskerSchema = z.object({
  sessionId: StoreId.SessionSchema,
  /** When the session asked, or last joined the ask again. */
  at: TimeSchema,
  /** The tool call that raised the ask. */
  partId: StoreId.PartSchema.optional(),
  /** The agent's reason for the ask. `title` is the card's title when the ask is about a page. */
  reason: z.string().optional(),
  title: z.string().optional(),
  /** The command itself waits for the answer, so the session needs no note if the person says yes. */
  waits: z.boolean().optional(),
})
export type Asker = z.infer<typeof AskerSchema>

/** Identifies an answer: no computer gives two at the same moment. */
const AnswerReferenceSchema = z.object({ at: TimeSchema, device: DeviceIdSchema })
export type AnswerReference = z.infer<typeof AnswerReferenceSchema>

const GIVEN = {
  permission: z.object({ kind: z.literal('permission'), decision: PermissionDecisionSchema }),
  question: z.object({ kind: z.literal('question'), answer: QuestionAnswerSchema }),
  signIn: z.object({ kind: z.literal('sign-in'), decision: z.literal('declined') }),
  /** Written when sessions are stopped, to take them off the ask. Never counts as an answer. */
  stopped: z.object({ kind: z.literal('stopped'), askers: z.array(AskerSchema.pick({ at: true, sessionId: true })) }),
}

/** The contents of an answer record. */
export const AskAnswerGivenSchema = z.discriminatedUnion('kind', [GIVEN.permission, GIVEN.question, GIVEN.signIn, GIVEN.stopped])
export type AskAnswerInput = z.infer<typeof AskAnswerGivenSchema>

/** An answer record after folding the chat's records. */
export type AskAnswer = AnswerReference & {
  ask: string
  given: AskAnswerInput
  /** The time on the computer's clock, if `at` only says where the answer belongs in a chat that is dated ahead. */
  givenAt?: Date
}

/** A person's answer, with the computer and the time. */
const GivenAnswerSchema = z.discriminatedUnion('kind', [
  GIVEN.permission.extend(AnswerReferenceSchema.shape),
  GIVEN.question.extend(AnswerReferenceSchema.shape),
  GIVEN.signIn.extend(AnswerReferenceSchema.shape),
])
export type GivenAnswer = z.infer<typeof GivenAnswerSchema>
export type GivenQuestionAnswer = Extract<GivenAnswer, { kind: 'question' }>

const message = { message: z.string() }
const FailedAnswerSchema = z.discriminatedUnion('kind', [
  GIVEN.permission.extend({ ...AnswerReferenceSchema.shape, ...message }),
  GIVEN.question.extend({ ...AnswerReferenceSchema.shape, ...message }),
  GIVEN.signIn.extend({ ...AnswerReferenceSchema.shape, ...message }),
])

/** What the waiting sessions are told when the ask closes. With `left`, they are told nothing. */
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
  /** The person said yes, but the operating system doesn't let the app in yet. */
  z.object({
    is: z.literal('waiting'),
    allowed: PermissionDecisionSchema.exclude(['declined']),
    on: SystemWaitSchema,
    answer: AnswerReferenceSchema.optional(),
  }),
  /** The ask's computer is acting on this answer. */
  z.object({ is: z.literal('taken'), answer: GivenAnswerSchema }),
  z.object({
    is: z.literal('closed'),
    outcome: AskOutcomeSchema,
    /** Missing on older asks. */
    closedAt: TimeSchema.optional(),
    answer: AnswerReferenceSchema.optional(),
    /** Set once every session that waited has been told. */
    woken: z.literal(true).optional(),
    /** The ask's notes don't start a turn. */
    quiet: z.literal(true).optional(),
  }),
])
export type AskStage = z.infer<typeof AskStageSchema>

const AskBaseSchema = z.object({
  /** A permission's own id, or the part id of the tool call. */
  id: z.string(),
  /** When the ask was first raised. */
  askedAt: TimeSchema,
  askers: z.array(AskerSchema),
  /** The computer that raised the ask. */
  device: DeviceIdSchema,
  stage: AskStageSchema,
  /** Answers that failed and are never tried again. */
  spent: z.array(AnswerReferenceSchema).optional(),
  /** The last failed answer, with the error. */
  failed: FailedAnswerSchema.optional(),
})

/** Asks for a folder, an app on the computer or a browser tab. Sessions that need the same permission share one ask. */
const PermissionAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('permission'),
  on: PermissionOnSchema,
  /** An absolute folder path, an app's name or a tab's id. */
  target: z.string(),
  page: PageSeenSchema.optional(),
  /** Programs in the folder that the system blocked. Saying yes allows them. */
  programs: z.array(z.string()).optional(),
})

const QuestionAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('question'),
  questions: z.array(z.string()).min(1),
  /** The questions with their choices. If missing, the card is drawn from the tool call. */
  card: z.array(ChooseQuestionSchema).optional(),
  /** Set while the turn that asked is still running. Until it ends, nobody can answer. */
  held: z.literal(true).optional(),
  messageId: StoreId.MessageSchema,
  partId: StoreId.PartSchema,
  /** The id of the first question of the same turn. All questions of a turn are answered together. */
  set: z.string().optional(),
  /** Only a message after this one answers the question: the person hadn't read it before. Earlier builds left it out for `messageId`. */
  since: StoreId.MessageSchema.optional(),
})

const SignInAskRecordSchema = AskBaseSchema.extend({
  kind: z.literal('sign-in'),
  apps: SignInProgressSchema,
  messageId: StoreId.MessageSchema,
  notOnCard: NotOnCardSchema.optional(),
  partId: StoreId.PartSchema,
  /** If the person writes a message after this one, they have moved past the card. Earlier builds left it out for `messageId`. */
  since: StoreId.MessageSchema.optional(),
})

export const AskRecordSchema = z.discriminatedUnion('kind', [PermissionAskRecordSchema, QuestionAskRecordSchema, SignInAskRecordSchema])
export type AskRecord = z.infer<typeof AskRecordSchema>
export type PermissionAskRecord = z.infer<typeof PermissionAskRecordSchema>
export type QuestionAskRecord = z.infer<typeof QuestionAskRecordSchema>
export type SignInAskRecord = z.infer<typeof SignInAskRecordSchema>
