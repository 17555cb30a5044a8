import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'
import { ToldAppSchema, UndoneSchema } from './shared.ts'

// Notes in a turn's replies about what the turn did: facts about its steps, cards for its changes, and limits that it reached.

const FileTouchSchema = z.object({
  path: z.string(),
  change: z.enum(['created', 'changed', 'deleted', 'read']),
  /** `disk`: seen on disk. `command`: only deduced from the text of the command. */
  via: z.enum(['disk', 'command']),
})
export type FileTouch = z.infer<typeof FileTouchSchema>

/** What a shell call actually did, as observed by the app. */
export const StepFactsDataPartSchema = z.object({
  /** The call's part id. */
  step: StoreId.PartSchema,
  /** False while the call is running. Only written to the log once true. */
  settled: z.boolean(),
  apps: z.array(
    z.object({
      app: z.string(),
      tool: z.string(),
      calls: z.number(),
      failed: z.number(),
      ms: z.number(),
      /**
       * Set if the app's server marks the tool as one that changes or deletes data for good. The app's name and the tool's title, as the
       * person knows them.
       */
      destructive: z.object({ name: z.string(), title: z.string() }).optional(),
    }),
  ),
  counts: z.array(z.object({ count: z.number(), label: z.string() })),
  files: z.array(FileTouchSchema),
  hosts: z.array(z.string()),
  /** How many files were left out of `files`. */
  moreFiles: z.number().optional(),
})
export type StepFacts = z.infer<typeof StepFactsDataPartSchema>

/** Only in records of earlier builds. */
export const FileChangesDataPartSchema = z.object({ files: z.array(z.object({ filePath: z.string(), status: z.string() })) })

export const FileVersionSchema = z.object({
  /** For versions that a reply handed over, the path as the reply wrote it. Otherwise the file's name. */
  path: z.string(),
  hostPath: z.string(),
  hash: z.string(),
  size: z.number(),
  number: z.number().optional(),
  /** The path of the saved copy, on the computer that made it. */
  copy: z.string().optional(),
  /** The number of the version that was restored. */
  from: z.number().optional(),
})
export const FileVersionsDataPartSchema = z.object({
  device: z.string(),
  files: z.array(FileVersionSchema),
  /** Missing for versions that a reply handed over. */
  kind: z.enum(['original', 'before-restore', 'restored']).optional(),
  /** Other effects of undoing: files that were moved back. `trashed` has those that were moved to the trash. */
  moved: z.array(z.object({ from: z.string(), to: z.string() })).optional(),
  trashed: z.array(z.string()).optional(),
})

const before = <Value extends z.ZodType>(value: Value) => ({ before: value, after: value })

/** A change to one setting of one chat. `before` is the value before the turn's first change, `after` the one after its last. */
export const ChatChangeSchema = z.discriminatedUnion('field', [
  z.object({ chat: z.string(), field: z.literal('title'), ...before(z.string()) }),
  z.object({ chat: z.string(), field: z.literal('archived'), ...before(z.boolean()) }),
  z.object({ chat: z.string(), field: z.literal('starred'), ...before(z.boolean()) }),
  z.object({
    chat: z.string(),
    field: z.literal('project'),
    ...before(z.string().nullable()),
    /** The person had chosen the project themselves, which gives the chat access to the project's folders. Only this computer's notes count. */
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

/** Identifies a folder that the turn moved to the trash, on the computer where it was. */
const TrashedFolderSchema = z.object({ dev: z.number(), ino: z.string(), born: z.string().optional() })

/** A memory, skill, app or project that the turn added, changed or removed. */
export const SetupChangeSchema = z.object({
  kind: z.enum(['app', 'memory', 'skill', 'project']),
  change: z.enum(['added', 'changed', 'removed']),
  name: z.string(),
  /** How a project looks. A project that the turn created has no `before`. */
  project: z
    .object({ id: z.string(), before: ProjectLookSchema.optional(), after: ProjectLookSchema, trashed: TrashedFolderSchema.optional() })
    .optional(),
  fields: z.array(ProjectFieldChangeSchema).optional(),
  /** The text of a memory. Null if there was none before, or is none after. */
  memory: z.object({ ...before(z.string().nullable()), renamedFrom: z.string().optional() }).optional(),
})
export type SetupChange = z.infer<typeof SetupChangeSchema>

/** The workspace's instructions for agents. Null if there was no file before, or is none after. `file` is at the top of the workspace. */
export const AgentsInstructionsSchema = z.object({ file: z.string(), ...before(z.string().nullable()) })
export type AgentsInstructions = z.infer<typeof AgentsInstructionsSchema>

export const SetupChangesDataPartSchema = z.object({
  changes: z.array(SetupChangeSchema),
  /** Changes to the instructions for every chat. Not part of `changes`, because earlier builds only know the kinds listed there. */
  instructions: AgentsInstructionsSchema.optional(),
  /** What the session already knows because it made these changes itself, so that it isn't told again. Null for removed items. */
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

/** The turn stopped because it reached the limit of steps without the person. */
export const MaxStepsDataPartSchema = z.object({
  maxStepCount: z.number(),
  /** Set if all tasks of the chat reached the limit together. */
  ofTasks: z.literal(true).optional(),
})

/** The turn stopped because its reply was cut off again and again. `continuations` says how often it continued. */
export const OutputLimitDataPartSchema = z.object({ continuations: z.number() })

export const RatingCardDataPartSchema = z.object({})

/** A summary of the turn's work in one line. */
export const WorkSummaryDataPartSchema = z.object({ words: z.string() })
