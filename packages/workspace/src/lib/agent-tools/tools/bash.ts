import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'
import { CommandRunSchema } from '../command-run.ts'

/** How long a call waits for its command before moving it to the background. */
export const DEFAULT_YIELD_MS = 30_000
export const MIN_YIELD_MS = 1_000
/** No command, and no `fg`, holds up its agent for longer than these ten minutes. It goes on in the background. */
export const MAX_YIELD_MS = 10 * 60_000

export const BashInputSchema = z.object({
  command: z.string().describe('The bash command to run'),
  counts: z
    .string()
    .optional()
    .describe(
      'When the command works through many things, what each one that succeeds counts as, a plural phrase in the past tense: "rows added". Tesselwick does the counting, and the user watches it rise on the step.',
    ),
  yieldMs: z
    .number()
    .optional()
    .describe(
      [
        'How long to wait for the command before the call returns.',
        'A command that finishes sooner returns its output as usual; one that does not is NOT killed -- it keeps running and you get a process id to follow with the `fg` command.',
        `Default ${DEFAULT_YIELD_MS}; range ${MIN_YIELD_MS}-${MAX_YIELD_MS}.`,
        'Leave it unset for ordinary commands.',
        'Raise it to cover a command you know runs longer than the default.',
        'Start a server or watcher with a trailing `&`, which returns its id at once.',
      ].join(' '),
    ),
})
export type BashInput = z.infer<typeof BashInputSchema>

/** A task that the call's commands started or sent a message to. */
export const HandOffSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('created'), sessionId: StoreId.SessionSchema }),
  z.object({ kind: z.literal('sent'), sessionId: StoreId.SessionSchema, messageId: StoreId.MessageSchema.optional() }),
])
export type HandOff = z.infer<typeof HandOffSchema>

/** The guide of `agent-browser`, which comes with a session's first use of it. */
const BrowserSkillSchema = z.object({
  name: z.string(),
  content: z.string(),
  /** The guide was too long, and only its beginning is included. */
  contentTruncated: z.boolean(),
  /** The session already got the guide, but in turns that the model no longer sees. */
  earlier: z.boolean().optional(),
})
export type BrowserSkill = z.infer<typeof BrowserSkillSchema>

/** A picture for the model. `width` and `height` are those of the file, `viewWidth` and `viewHeight` those of the picture that is sent. */
export const ImagePreviewSchema = z.object({
  base64Data: z.string(),
  mimeType: z.string(),
  width: z.number(),
  height: z.number(),
  viewWidth: z.number(),
  viewHeight: z.number(),
})
export type ImagePreview = z.infer<typeof ImagePreviewSchema>

/** The page after the last change that the call's commands made without reading the page themselves. */
const PageAfterSchema = z.object({
  /** The subcommand that made the change. */
  after: z.string(),
  /**
   * What `text` contains. `delta`: changes since the last snapshot. `full`: a whole snapshot. `unchanged`: nothing changed. `messages`: no
   * snapshot.
   */
  kind: z.enum(['delta', 'full', 'messages', 'unchanged']),
  omittedLines: z.int().optional(),
  /** There were too many changes, so `text` lists only controls that appeared, disappeared or were renamed. */
  summarized: z.boolean().optional(),
  /** What the page announced during this step. */
  said: z.string().optional(),
  /** An announcement that the page is showing, possibly from before this step. */
  showing: z.string().optional(),
  text: z.string(),
  title: z.string().optional(),
  url: z.string().optional(),
})
export type PageAfter = z.infer<typeof PageAfterSchema>

export const BashOutputSchema = z.object({
  command: z.string(),
  /** The names of the commands that ran. Empty if the command moved to the background. */
  commands: z.array(z.string()),
  exitCode: z.number().optional(),
  /** Standard output, then standard error. */
  output: z.string(),
  /** The end of standard error. */
  stderr: z.string().optional(),
  durationMs: z.number(),
  truncated: z.boolean().optional(),
  /** Processes that the command started and left running. */
  leftRunning: z.array(z.object({ pid: z.number(), command: z.string() })).optional(),

  // only for a command that moved to the background
  processId: z.string().optional(),
  pids: z.array(z.number()).optional(),
  /** Relative to the chat's folder. */
  logFilePath: z.string().optional(),
  logOmittedBytes: z.number().optional(),
  logWriteError: z.string().optional(),
  omittedBytes: z.number().optional(),
  /** The command was started with a trailing `&`. */
  backgrounded: z.boolean().optional(),
  /** The author of the message for which the command was moved to the background. */
  movedForMessageFrom: z.string().optional(),

  // side effects of the call's commands
  ran: z.array(CommandRunSchema).optional(),
  handOffs: z.array(HandOffSchema).optional(),
  /** The ids of the asks that the commands raised. If there are any, a card shows them. */
  asks: z.array(z.string()).optional(),
  /** The apps whose complete guides are in the output, each with a hash of its guide. */
  appGuides: z.array(z.object({ app: z.string(), guide: z.string() })).optional(),
  browserSkill: BrowserSkillSchema.optional(),
  pageAfter: PageAfterSchema.optional(),
  screenshot: ImagePreviewSchema.optional(),
})
export type BashOutput = z.infer<typeof BashOutputSchema>
