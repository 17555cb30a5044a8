import { z } from 'zod'
import { PageSeenSchema, TabHolderSchema } from './shared.ts'

// What a person's message brings along besides its words.

/** Places that the person marked in their files, with what they want there. */
export const AsksDataPartSchema = z.object({
  asks: z
    .array(
      z.object({
        file: z.object({
          name: z.string(),
          path: z.string(),
          /** Where the agent's shell reaches the file; missing while no granted folder covers it. */
          mount: z.string().optional(),
        }),
        /** Where in the file, in words. */
        target: z.string(),
        /** May be empty: the message then says what to do. */
        instruction: z.string(),
        /** The file's own text at that place, and lines around it. */
        excerpt: z.string().optional(),
        context: z.string().optional(),
      }),
    )
    .min(1),
})

export const AttachmentsDataPartSchema = z.object({
  files: z.array(
    z.object({
      filename: z.string(),
      /** Relative to the chat's folder, possibly with a leading `./`; a file attached in place by its own path. */
      filePath: z.string(),
      /** As the agent's shell spells it. */
      agentPath: z.string(),
      mimeType: z.string(),
      modifiedAt: z.number(),
      size: z.number(),
    }),
  ),
  folders: z.array(z.object({ path: z.string(), mountName: z.string().optional() })).optional(),
})

/** A note for the agent beside the person's words; only developers see it. */
export const IntentDataPartSchema = z.object({ text: z.string() })

/** Skills that the person named in their words. */
export const SkillMentionsDataPartSchema = z.object({ skills: z.array(z.object({ name: z.string() })) })

const ItemKindSchema = z.enum(['file', 'folder'])

/** A chip of the composer as the message keeps it. */
const SentChipSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('paths'), items: z.array(z.object({ kind: ItemKindSchema.optional(), path: z.string() })) }),
  z.object({ kind: z.literal('page'), title: z.string(), url: z.string() }),
  z.object({ kind: z.literal('screen'), title: z.string(), url: z.string() }),
  z.object({ kind: z.literal('chat'), id: z.string().optional(), title: z.string() }),
])
export type SentChip = z.infer<typeof SentChipSchema>

const TaskInViewSchema = z.object({ id: z.string(), title: z.string(), status: z.string(), step: z.string().optional() })

/** What the window showed when the person sent the message. */
export const ViewContextDataPartSchema = z.object({
  screen: z.enum(['apps', 'browser', 'conversation', 'chat', 'computer', 'file', 'home', 'skills', 'task', 'tasks']),
  app: z
    .object({
      name: z.string(),
      slug: z.string(),
      standing: z.string(),
      site: z.string().optional(),
      /** The record that was open in the app's page, by the call that reads it (`args` as JSON text). */
      reading: z.object({ title: z.string(), tool: z.string(), args: z.string() }).optional(),
    })
    .optional(),
  page: PageSeenSchema.extend({
    tab: z.string().optional(),
    /** A tab of the person's own, outside the chat. */
    theirs: z.boolean().optional(),
    /** The words selected on the page, and where the cursor is. */
    selection: z.string().optional(),
    focus: z.string().optional(),
    /** The chat's tabs. */
    tabs: z.array(z.object({ id: z.string(), title: z.string(), url: z.string(), heldBy: TabHolderSchema.optional() })).optional(),
  }).optional(),
  /** Another chat than the one written in. */
  chat: z.object({ id: z.string().optional(), title: z.string() }).optional(),
  file: z.object({ path: z.string(), mount: z.string().optional(), agentPath: z.string().optional() }).optional(),
  folder: z.object({ display: z.string(), mount: z.string().optional(), selected: z.array(z.string()) }).optional(),
  task: TaskInViewSchema.optional(),
  tasks: z.array(TaskInViewSchema).optional(),
  /** The window's tabs. */
  tabs: z.array(z.object({ title: z.string(), at: z.string(), id: z.string().optional(), heldBy: TabHolderSchema.optional() })).optional(),
  /** Files and folders that the person chose to send. */
  chosen: z
    .array(z.object({ kind: ItemKindSchema, path: z.string(), mount: z.string().optional(), agentPath: z.string().optional() }))
    .optional(),
  attached: z.array(SentChipSchema).optional(),
  /** The question that the agent's card was showing. */
  question: z.object({ text: z.string(), at: z.number(), of: z.number(), choices: z.array(z.string()) }).optional(),
  url: z.string().optional(),
})
export type ViewContext = z.infer<typeof ViewContextDataPartSchema>
