import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'
import {
  AppEventSchema,
  NotOnCardSchema,
  PageSeenSchema,
  PermissionDecisionSchema,
  PermissionOnSchema,
  QuestionAnswerSchema,
  SignInProgressSchema,
  ToldAppsSchema,
} from './shared.ts'

// Notes that wake a session, or reach it as news, although nobody typed anything.

/** News about the workspace's apps, on a note of its own or carried by the person's message. */
export const AppEventDataPartSchema = z
  .object({
    /** The sign-in ask that the note answers. */
    ask: z.string().optional(),
    /** Set when the note rides on a message that the person sent. */
    carried: z.boolean().optional(),
    /** Set when the session was last told of apps on another computer: `apps` stands, and no connection is news. */
    otherComputer: z.literal(true).optional(),
    events: z.array(AppEventSchema),
    /** Every app as the session knows it once it has read this. */
    apps: ToldAppsSchema,
    signIns: SignInProgressSchema.optional(),
    notOnCard: NotOnCardSchema.optional(),
  })
  .refine(({ events, otherComputer }) => events.length > 0 || otherComputer === true, {
    error: 'An app note tells an event, or the apps on another computer',
  })

/** Background processes of the session that ended. */
export const JobEventDataPartSchema = z.object({
  events: z
    .array(
      z.object({
        command: z.string(),
        durationMs: z.number().nonnegative(),
        exitCode: z.number().optional(),
        /** The handle that `fg` and `kill` take, such as `bg_1`. */
        id: z.string(),
        /** Relative to the chat's folder. */
        logFilePath: z.string(),
        status: z.enum(['exited', 'expired', 'failed', 'killed', 'termination-uncertain']),
      }),
    )
    .min(1),
})

/** What the chat wrote to one of its tasks. */
export const FromChatDataPartSchema = z.object({
  kind: z.enum(['assignment', 'message']),
  text: z.string().trim().min(1),
  /** The chat's shell call that started the task; the start of the task's history is rebuilt from it. */
  call: z.object({ handle: z.string(), partId: StoreId.PartSchema }).optional(),
})

/** The first note of a branch: the chat that it was copied from. */
export const BranchedFromDataPartSchema = z.object({
  chat: z.string().min(1),
  /** Only on notes from when each chat had a folder of its own. */
  folder: z.string().optional(),
  records: z.string().min(1),
  title: z.string(),
  work: z.string().min(1),
})

export const PermissionAnswerDataPartSchema = z.object({
  kind: PermissionOnSchema,
  /** A folder's path, an app's name or a tab's id. */
  target: z.string(),
  answer: PermissionDecisionSchema,
  page: PageSeenSchema.optional(),
  /** Set when the system had to let the app in as well. */
  through: z.enum(['macos', 'windows-protection']).optional(),
  ask: z.string().optional(),
})

export const QuestionAnswerDataPartSchema = z.object({
  ask: z.string(),
  /** The call that put the questions up. */
  partId: StoreId.PartSchema,
  questions: z.array(z.string()),
  answer: QuestionAnswerSchema,
  /** The chat's sign-in card that still waits. */
  signIns: SignInProgressSchema.optional(),
})

/** The person took a tab over from the agent, or gave it back. */
export const PageTakeoverDataPartSchema = z.object({
  tab: z.string(),
  page: PageSeenSchema,
  stage: z.enum(['taken', 'given-back']),
})

/** The person signed in to what the session had waited for. */
export const SignedInDataPartSchema = z.object({ waitedFor: z.literal('image') })

/** What became of the chat's tasks: one event for each task. */
export const TaskEventDataPartSchema = z.object({
  events: z.array(
    z.object({
      sessionId: StoreId.SessionSchema,
      handle: z.string(),
      title: z.string(),
      status: z.enum(['done', 'error', 'overdue']),
      activeMs: z.number(),
      tokens: z.number(),
      cachedTokens: z.number().optional(),
      /** The task's last words, cut; for an overdue one its latest step. */
      summary: z.string().optional(),
      /** How a turn ended that left no words. */
      ended: z.string().optional(),
      stoppedBy: z.enum(['person', 'app']).optional(),
      files: z.array(z.string()).optional(),
      /** What the task cannot go on without. */
      needs: z.array(z.string()).optional(),
      /** Commands that a task may not run and tried. */
      refused: z.array(z.string()).optional(),
      /** Whether a message carries the work on. */
      resumable: z.boolean().optional(),
      running: z.array(z.object({ id: z.string(), command: z.string(), runningForMs: z.number() })).optional(),
      tabs: z.array(z.object({ id: z.string(), url: z.string().optional() })).optional(),
      /** Questions that are open on the chat's own cards. */
      chatQuestions: z.array(z.string()).optional(),
      /** The latest places and files of an overdue task, and what it is doing now. */
      steps: z.array(z.string()).optional(),
      inFlight: z.string().optional(),
    }),
  ),
})
export type TaskEvent = z.infer<typeof TaskEventDataPartSchema>['events'][number]
