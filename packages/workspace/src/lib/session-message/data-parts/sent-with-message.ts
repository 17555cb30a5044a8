import { z } from 'zod'
import { PageSeenSchema, QuestionAnswerSchema, TabHolderSchema } from './shared.ts'

// What a person's message contains besides its text.

/** Places that the person marked in their files, with what to do there. */
export const AsksDataPartSchema = z.object({
  asks: z
    .array(
      z.object({
        file: z.object({
          name: z.string(),
          path: z.string(),
          /** The file's path in the agent's shell. Missing if the agent isn't allowed to reach it. */
          mount: z.string().optional(),
        }),
        /** A description of the place in the file. */
        target: z.string(),
        /** May be empty: the message then says what to do. */
        instruction: z.string(),
        /** The text at that place. `context` has the lines around it. */
        excerpt: z.string().optional(),
        context: z.string().optional(),
        /** When the message was sent, the file no longer had this text, or had it more than once. */
        hasChanged: z.literal(true).optional(),
      }),
    )
    .min(1),
})

export const AttachmentsDataPartSchema = z.object({
  files: z.array(
    z.object({
      filename: z.string(),
      /** Relative to the chat's folder, possibly with a leading `./`. If the file wasn't copied, its own path. */
      filePath: z.string(),
      /** The path as the agent's shell writes it. */
      agentPath: z.string(),
      mimeType: z.string(),
      modifiedAt: z.number(),
      size: z.number(),
    }),
  ),
  folders: z.array(z.object({ path: z.string(), mountName: z.string().optional() })).optional(),
})

/** A note to the agent that accompanies the message. Only developers see it. */
export const IntentDataPartSchema = z.object({ text: z.string() })

export const SkillMentionsDataPartSchema = z.object({ skills: z.array(z.object({ name: z.string() })) })

const ItemKindSchema = z.enum(['file', 'folder'])

/** A chip from the composer, as saved with the message. */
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
      /** The record that was open on the app's page, with the tool call that reads it. `args` is JSON. */
      reading: z.object({ title: z.string(), tool: z.string(), args: z.string() }).optional(),
    })
    .optional(),
  page: PageSeenSchema.extend({
    tab: z.string().optional(),
    /** The tab is the person's own and not part of the chat. */
    theirs: z.boolean().optional(),
    /** The selected text. `focus` says where the cursor is. */
    selection: z.string().optional(),
    focus: z.string().optional(),
    /** The page didn't answer when the message was sent. */
    unread: z.literal(true).optional(),
    /** The chat's tabs. */
    tabs: z.array(z.object({ id: z.string(), title: z.string(), url: z.string(), heldBy: TabHolderSchema.optional() })).optional(),
  }).optional(),
  /** A chat that was in view, other than the one in which the person wrote. */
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
  /** All questions that the message closed, with what the person had answered on their cards. */
  questions: z.array(z.object({ text: z.string(), answer: z.array(z.string()).optional() })).optional(),
  /** The questions that stay open, because the person hadn't read them when they began the message. */
  unreadQuestions: z.array(z.string()).optional(),
  /** Answers that came from another computer after the question was settled. Each is told with one message. */
  lateAnswers: z.array(z.object({ ask: z.string(), questions: z.array(z.string()), answer: QuestionAnswerSchema })).optional(),
  url: z.string().optional(),
})
export type ViewContext = z.infer<typeof ViewContextDataPartSchema>
