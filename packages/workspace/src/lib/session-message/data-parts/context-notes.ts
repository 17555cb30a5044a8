import { z } from 'zod'
import { EnvironmentSchema, TabHolderSchema, ToldFolderSchema } from './shared.ts'

// What changed around the conversation since the model last heard of it. Each note is itself the
// record of the telling: the next message is measured against it.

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
  /** As the agent's shell spelled the path when the note was made. */
  agentPath: z.string().optional(),
  /** The agent heard of it by the answer to its card. */
  isAnswered: z.boolean().optional(),
})
export const FolderChangesDataPartSchema = z.object({ added: z.array(FolderChangeSchema), removed: z.array(FolderChangeSchema) })

export const BackgroundProcessesDataPartSchema = z.object({
  running: z.array(z.object({ id: z.string(), command: z.string(), runningForMs: z.number() })),
  ended: z.array(z.object({ id: z.string(), command: z.string() })),
})

/** The chat's browser tabs, whole each time. */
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
      /** Tabs that the same process draws. */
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

/** The project that the chat is filed under, null for none. */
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

/** The local day on which the session now is. */
export const DateChangeDataPartSchema = z.object({ date: z.string() })

export const EnvironmentChangeDataPartSchema = EnvironmentSchema

export const MemoryDataPartSchema = z.object({
  tells: z.enum(['whole', 'changes']),
  memories: z.array(
    z.object({
      name: z.string(),
      /** The memory's first line. */
      text: z.string(),
      /** The title of the chat that it was saved from. */
      from: z.string().optional(),
      /** When it was saved, in milliseconds. */
      at: z.number(),
    }),
  ),
  /** Names told before that are gone. */
  forgotten: z.array(z.string()),
  /** How many memories a whole note leaves out. */
  more: z.number(),
  sentAt: z.number(),
  /** Every memory's digest by name, as the session knows them after this note. */
  told: z.record(z.string(), z.string()),
})

/** How long the person had not written in the chat. */
export const MessageGapDataPartSchema = z.object({ minutes: z.number() })

const ModelSideSchema = z.object({
  modelId: z.string(),
  name: z.string().optional(),
  provider: z.string().optional(),
  providerName: z.string().optional(),
  contextLength: z.number().optional(),
})
export const ModelChangeDataPartSchema = z.object({ from: ModelSideSchema, to: ModelSideSchema })

/** Skills that someone else than this chat added or changed. */
export const SetupNewsDataPartSchema = z.object({
  changes: z.array(z.object({ change: z.enum(['added', 'changed']), kind: z.literal('skill').optional(), name: z.string() })),
  /** Every skill's fingerprint by `skill:<name>`. */
  told: z.record(z.string(), z.string()),
})

export const WorkspaceInstructionsDataPartSchema = z.object({
  /** Where the instructions lie, as the agent's shell spells it. */
  file: z.string(),
  /** Empty or missing once they were removed. */
  instructions: z.string().optional(),
  /** They stand as an agent left them: that they are new is no change of the person's. */
  leftByAgent: z.literal(true).optional(),
  /** What an agent wrote there, while the person has not opened the file since. */
  byAgents: z.string().optional(),
})
