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

// Notes that start a turn or bring news, without anybody having typed a message.

/** News about the workspace's apps. Either a message of its own or part of the person's message. */
export const AppEventDataPartSchema = z
  .object({
    /** The sign-in ask to which this is the answer. */
    ask: z.string().optional(),
    /** Set if the note is part of a message that the person sent. */
    carried: z.boolean().optional(),
    /** The session was last told about apps on another computer. `apps` replaces that, and differences in connections aren't news. */
    otherComputer: z.literal(true).optional(),
    events: z.array(AppEventSchema),
    /** What the session knows about every app after reading this note. */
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
        /** The id for `fg` and `kill`, such as `bg_1`. */
        id: z.string(),
        /** Relative to the chat's folder. */
        logFilePath: z.string(),
        status: z.enum(['exited', 'expired', 'failed', 'killed', 'termination-uncertain']),
      }),
    )
    .min(1),
})

/** What the chat's agent wrote to one of its tasks. */
export const FromChatDataPartSchema = z.object({
  kind: z.enum(['assignment', 'message']),
  text: z.string().trim().min(1),
  /** The shell call that started the task. The beginning of the task's history is rebuilt from it. */
  call: z.object({ handle: z.string(), partId: StoreId.PartSchema }).optional(),
})

/** The first note in a branch. Describes the original chat. */
export const BranchedFromDataPartSchema = z.object({
  chat: z.string().min(1),
  /** Only on old notes, from when each chat had a folder of its own. */
  folder: z.string().optional(),
  /** The chats of which that one is a branch itself, the nearest first. Its files may be theirs, also after it is deleted. */
  originals: z.array(z.string()).optional(),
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
  /** Set if the operating system also had to allow the access. */
  through: z.enum(['macos', 'windows-protection']).optional(),
  /** The name of the computer on which this holds. Set if the person answered from another one. */
  computer: z.string().optional(),
  ask: z.string().optional(),
})

export const QuestionAnswerDataPartSchema = z.object({
  ask: z.string(),
  /** The call that asked the questions. */
  partId: StoreId.PartSchema,
  questions: z.array(z.string()),
  answer: QuestionAnswerSchema,
  /** The state of the chat's sign-in card, if it is still waiting. */
  signIns: SignInProgressSchema.optional(),
})

/** The person took control of a tab from the agent, or returned it. */
export const PageTakeoverDataPartSchema = z.object({
  tab: z.string(),
  page: PageSeenSchema,
  stage: z.enum(['taken', 'given-back']),
})

/** The person signed in to a service that the session was waiting for. */
export const SignedInDataPartSchema = z.object({ waitedFor: z.literal('image') })

/** News about the chat's tasks, one event per task. */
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
      /** The beginning of the task's last message. For an overdue task, its latest step. */
      summary: z.string().optional(),
      /** How the turn ended, if it left no message. */
      ended: z.string().optional(),
      stoppedBy: z.enum(['person', 'app']).optional(),
      files: z.array(z.string()).optional(),
      /** What the task needs in order to continue. */
      needs: z.array(z.string()).optional(),
      /** Commands that the task tried but isn't allowed to run. */
      refused: z.array(z.string()).optional(),
      /** Whether the task can be continued by sending it a message. */
      resumable: z.boolean().optional(),
      running: z.array(z.object({ id: z.string(), command: z.string(), runningForMs: z.number() })).optional(),
      tabs: z.array(z.object({ id: z.string(), url: z.string().optional() })).optional(),
      /** Open questions on the chat's own cards. */
      chatQuestions: z.array(z.string()).optional(),
      /** For an overdue task: its latest pages and files. `inFlight` is what it is doing now. */
      steps: z.array(z.string()).optional(),
      inFlight: z.string().optional(),
    }),
  ),
})
export type TaskEvent = z.infer<typeof TaskEventDataPartSchema>['events'][number]
