import { z } from 'zod'
import { EnvironmentSchema, TabHolderSchema, ToldFolderSchema } from './shared.ts'

// What has changed around the conversation since the model last heard of it. Each note also records what the model was told, so that the
// next message can be compared with it.

const ActionKindSchema = z.enum([
  'folder',
  'file',
  'open-with',
  'edit',
  'move',
  'copy',
  'rename',
  'trash',
  'new-folder',
  'chat',
  'page',
  'download',
  'app-signed-in',
  'app-disconnected',
  'app-sign-in-failed',
  'update',
  'permission-allowed-folder',
  'permission-allowed-app',
  'permission-refused-folder',
  'permission-refused-app',
  'error',
  'setting',
])
export const MAX_ACTION_ROWS = 8

/** What the person did in the app before this message, oldest first and without names. */
export const ActionsDataPartSchema = z.object({
  rows: z
    .array(
      z.object({
        kind: ActionKindSchema,
        count: z.number(),
        /** Whole minutes from the row's newest action to the message. */
        minutes: z.number(),
      }),
    )
    .max(MAX_ACTION_ROWS),
})

const FolderChangeSchema = ToldFolderSchema.extend({
  /** The path in the form that the agent's shell used when the note was made. */
  agentPath: z.string().optional(),
  /** The agent already knows this from the answer to its card. */
  isAnswered: z.boolean().optional(),
})
export const FolderChangesDataPartSchema = z.object({ added: z.array(FolderChangeSchema), removed: z.array(FolderChangeSchema) })

export const BackgroundProcessesDataPartSchema = z.object({
  running: z.array(z.object({ id: z.string(), command: z.string(), runningForMs: z.number() })),
  ended: z.array(z.object({ id: z.string(), command: z.string() })),
})

/** All of the chat's browser tabs, not just changes. */
export const BrowserStatusDataPartSchema = z.object({
  status: z.literal('tabs'),
  tabs: z.array(
    z.object({
      id: z.string(),
      url: z.string(),
      title: z.string().optional(),
      /** Set when one of the chat's agents opened the tab. */
      openedBy: z.literal('task').optional(),
      heldBy: TabHolderSchema.optional(),
      onScreen: z.boolean().optional(),
      asleep: z.boolean().optional(),
      memoryMb: z.number().optional(),
      cpuPercent: z.number().optional(),
      /** Other tabs that run in the same process. */
      sharedWith: z.array(z.string()).optional(),
      unloadsInMin: z.number().optional(),
      unloaded: z.boolean().optional(),
    }),
  ),
  closed: z
    .array(z.object({ id: z.string(), reason: z.enum(['tabCap', 'turnEnd']), title: z.string().optional(), url: z.string() }))
    .optional(),
})

export const ChatContextDataPartSchema = z.object({
  chats: z.array(z.object({ id: z.string(), title: z.string(), latest: z.string(), topics: z.array(z.string()) })),
})

/** The chat's project, or null if it has none. */
export const ProjectDataPartSchema = z.object({
  project: z
    .object({
      id: z.string(),
      name: z.string(),
      about: z.string().optional(),
      emoji: z.string().optional(),
      instructions: z.string().optional(),
      folders: z.array(z.string()).optional(),
    })
    .nullable(),
})

/** The new local date. */
export const DateChangeDataPartSchema = z.object({ date: z.string() })

export const EnvironmentChangeDataPartSchema = EnvironmentSchema

export const MemoryDataPartSchema = z.object({
  tells: z.enum(['whole', 'changes']),
  memories: z.array(
    z.object({
      name: z.string(),
      /** The memory's first line. */
      text: z.string(),
      /** The title of the chat in which the memory was saved. */
      from: z.string().optional(),
      /** When it was saved, in milliseconds. */
      at: z.number(),
    }),
  ),
  /** Names of memories that the model was told about and that are now gone. */
  forgotten: z.array(z.string()),
  /** How many memories are left out of a `whole` note. */
  more: z.number(),
  sentAt: z.number(),
  /** The hashes of all memories that the session knows after this note, by name. */
  told: z.record(z.string(), z.string()),
})

/** How long ago the person last wrote in the chat. */
export const MessageGapDataPartSchema = z.object({ minutes: z.number() })

const ModelSideSchema = z.object({
  modelId: z.string(),
  name: z.string().optional(),
  provider: z.string().optional(),
  providerName: z.string().optional(),
  contextLength: z.number().optional(),
})
export const ModelChangeDataPartSchema = z.object({ from: ModelSideSchema, to: ModelSideSchema })

/** Skills that were added or changed, but not by this chat. */
export const SetupNewsDataPartSchema = z.object({
  changes: z.array(z.object({ change: z.enum(['added', 'changed']), kind: z.literal('skill').optional(), name: z.string() })),
  /** The fingerprints of all skills, by `skill:<name>`. */
  told: z.record(z.string(), z.string()),
})

export const WorkspaceInstructionsDataPartSchema = z.object({
  /** The path of the instructions, as the agent's shell writes it. */
  file: z.string(),
  /** Empty or missing once they were removed. */
  instructions: z.string().optional(),
  /** An agent wrote the current instructions, so the change isn't presented as the person's. */
  leftByAgent: z.literal(true).optional(),
  /** Text by agents in the file that the person hasn't opened since. */
  byAgents: z.string().optional(),
})
