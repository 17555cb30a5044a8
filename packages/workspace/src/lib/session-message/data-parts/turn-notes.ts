import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'
import { ToldAppSchema, UndoneSchema } from './shared.ts'

// What a turn did, written onto its replies: facts of its steps, cards of its changes, its limits.

const FileTouchSchema = z.object({
  path: z.string(),
  change: z.enum(['created', 'changed', 'deleted', 'read']),
  /** `disk` when the disk says so, `command` when only the command's words do. */
  via: z.enum(['disk', 'command']),
})
export type FileTouch = z.infer<typeof FileTouchSchema>

/** What one shell call really did, from what the system saw. */
export const StepFactsDataPartSchema = z.object({
  /** The call's part id. */
  step: StoreId.PartSchema,
  /** False while the call runs; only settled facts are written to the log. */
  settled: z.boolean(),
  apps: z.array(
    z.object({
      app: z.string(),
      tool: z.string(),
      calls: z.number(),
      failed: z.number(),
      ms: z.number(),
      /** Of a tool that the app's server marks as one that changes or deletes for good: how the person knows both. */
      destructive: z.object({ name: z.string(), title: z.string() }).optional(),
    }),
  ),
  counts: z.array(z.object({ count: z.number(), label: z.string() })),
  files: z.array(FileTouchSchema),
  hosts: z.array(z.string()),
  /** How many touched files were left out. */
  moreFiles: z.number().optional(),
})
export type StepFacts = z.infer<typeof StepFactsDataPartSchema>

/** Only in records of earlier builds. */
export const FileChangesDataPartSchema = z.object({ files: z.array(z.object({ filePath: z.string(), status: z.string() })) })

export const FileVersionSchema = z.object({
  /** As the reply named it; a file's name on the other kinds of record. */
  path: z.string(),
  hostPath: z.string(),
  hash: z.string(),
  size: z.number(),
  number: z.number().optional(),
  /** The kept copy, on the computer that made it. */
  copy: z.string().optional(),
  /** The version that was put back. */
  from: z.number().optional(),
  /** Of an original: what the turn left in its place, null where it left no file. */
  left: z.string().nullable().optional(),
})
export const FileVersionsDataPartSchema = z.object({
  device: z.string(),
  files: z.array(FileVersionSchema),
  /** None for the versions that a reply handed over. */
  kind: z.enum(['original', 'before-restore', 'restored']).optional(),
  /** Besides the files that were restored: what the person's undoing moved back, and what it put into the trash. */
  moved: z.array(z.object({ from: z.string(), to: z.string() })).optional(),
  trashed: z.array(z.string()).optional(),
})

const before = <Value extends z.ZodType>(value: Value) => ({ before: value, after: value })

/** One setting of one chat that the turn changed, from before its first change to after its last. */
const ChatChangeSchema = z.discriminatedUnion('field', [
  z.object({ chat: z.string(), field: z.literal('title'), ...before(z.string()) }),
  z.object({ chat: z.string(), field: z.literal('archived'), ...before(z.boolean()) }),
  z.object({ chat: z.string(), field: z.literal('starred'), ...before(z.boolean()) }),
  z.object({
    chat: z.string(),
    field: z.literal('project'),
    ...before(z.string().nullable()),
    /** The person had filed it there themselves, which gives a chat the folders under the project. */
    beforeByUser: z.literal(true).optional(),
  }),
])
export type ChatChange = z.infer<typeof ChatChangeSchema>
export const ChatChangesDataPartSchema = z.object({ changes: z.array(ChatChangeSchema), undone: UndoneSchema.optional() })

const ProjectLookSchema = z.object({
  name: z.string(),
  color: z.string().optional(),
  emoji: z.string().optional(),
  icon: z.string().optional(),
})

const ProjectFieldChangeSchema = z.object({
  field: z.enum(['name', 'about', 'color', 'emoji', 'icon', 'retired']),
  ...before(z.union([z.string(), z.boolean(), z.null()])),
})
export type ProjectFieldChange = z.infer<typeof ProjectFieldChangeSchema>

/** One item of the person's setup that the turn added, changed or removed. */
const SetupChangeSchema = z.object({
  kind: z.enum(['app', 'memory', 'skill', 'project']),
  change: z.enum(['added', 'changed', 'removed']),
  name: z.string(),
  /** A project's look; one that the turn made has none before. */
  project: z.object({ id: z.string(), before: ProjectLookSchema.optional(), after: ProjectLookSchema }).optional(),
  fields: z.array(ProjectFieldChangeSchema).optional(),
  /** A memory's text, null where there was or is none. */
  memory: z.object(before(z.string().nullable())).optional(),
})
export type SetupChange = z.infer<typeof SetupChangeSchema>

/** The workspace's instructions, null where there was or is no file of them. `file` lies at the workspace's top. */
const AgentsInstructionsSchema = z.object({ file: z.string(), ...before(z.string().nullable()) })
export type AgentsInstructions = z.infer<typeof AgentsInstructionsSchema>

export const SetupChangesDataPartSchema = z.object({
  changes: z.array(SetupChangeSchema),
  /** What the turn did to the instructions for every chat. Beside the changes, whose kinds older builds know. */
  instructions: AgentsInstructionsSchema.optional(),
  /** What the session knows by its own doing, so that it is not told again; null for what is gone. */
  told: z
    .object({
      apps: z.record(z.string(), ToldAppSchema.nullable()).optional(),
      skills: z.record(z.string(), z.string().nullable()).optional(),
      memory: z.record(z.string(), z.string().nullable()).optional(),
    })
    .optional(),
  undone: UndoneSchema.optional(),
  memoryUndone: UndoneSchema.optional(),
  instructionsUndone: UndoneSchema.optional(),
})

/** The run stopped at its limit of unattended steps. */
export const MaxStepsDataPartSchema = z.object({ maxStepCount: z.number() })

/** The run stopped after its reply was cut off and carried on this many times. */
export const OutputLimitDataPartSchema = z.object({ continuations: z.number() })

export const RatingCardDataPartSchema = z.object({})

/** The turn's work in one line. */
export const WorkSummaryDataPartSchema = z.object({ words: z.string() })
