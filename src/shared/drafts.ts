import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { createBatchSchema, type OpBatch, type Snapshot } from './op-batches.ts'

/** The absolute path of a file or folder on this computer. */
const DraftPathSchema = z.object({ kind: z.enum(['file', 'folder']), path: z.string().min(1) })
export type DraftPath = z.infer<typeof DraftPathSchema>

/** Context from elsewhere that is sent with a draft. */
export const DraftContextSchema = z.union([
  z.object({ kind: z.literal('chat'), chat: ChatIdSchema }),
  z.object({ kind: z.literal('link'), url: z.string().min(1) }),
  DraftPathSchema,
])
export type DraftContext = z.infer<typeof DraftContextSchema>

/** An unsent message, as the main process and the windows store it. */
const DraftSchema = z.object({
  id: z.string().min(1),
  words: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  /** The chat to which it is a reply. Without one, it starts a new chat. */
  chatId: ChatIdSchema.optional(),
  /** The chat to which it is being sent. Set from the draft's claim until it has been sent or released. */
  sendingTo: ChatIdSchema.optional(),
  /** The computer that another device asked to send the draft. */
  sendOn: z.string().optional(),
  /**
   * The reply is in another computer's box, so it isn't in this one's. Both are missing if an older version wrote the draft, which doesn't
   * say where.
   */
  elsewhere: z.object({ computer: z.string().optional(), device: z.string().optional() }).optional(),
  /** A link from another browser or program wrote the words. */
  isFromLink: z.boolean().optional(),
  /**
   * Another computer or program began the draft, or has changed its file. Windows over there may hold something that belongs to it, so it
   * isn't deleted for being empty.
   */
  isFromElsewhere: z.boolean().optional(),
  /** Its file went while its disk was away. Another computer may have sent it, which its chat can tell. */
  mayBeSent: z.boolean().optional(),
  projectId: z.string().optional(),
  /** A suggested project isn't stored on disk. */
  projectSource: z.enum(['chosen', 'suggested']).optional(),
  /** The deleted project that the draft was in. It returns there if the project is put back, unless it was filed elsewhere since. */
  formerProjectId: z.string().optional(),
  context: z.array(DraftContextSchema).optional(),
  /** What the composer shows as attached. */
  attached: z.array(DraftPathSchema).optional(),
  /** The content of the draft's own folder when it was last read. */
  inFolder: z.array(DraftPathSchema).optional(),
  folder: z.string().optional(),
  /** Something that is stored elsewhere belongs to the draft, so the draft is kept even without text. */
  holdsMore: z.boolean().optional(),
})
export type Draft = z.infer<typeof DraftSchema>

const CHANGEABLE = DraftSchema.omit({ id: true }).partial()
const REMOVABLE = DraftSchema.omit({ id: true, words: true, createdAt: true, updatedAt: true }).keyof()

const DraftOpSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('create'), draft: DraftSchema }),
  /** The text that is being sent, and the chat that receives it. Written to disk before the message is created. */
  z.object({ type: z.literal('claim'), id: z.string(), chatId: ChatIdSchema, at: z.number(), words: z.string() }),
  z.object({ type: z.literal('release'), id: z.string() }),
  z.object({ type: z.literal('remove'), id: z.string() }),
  /** `words` are those of the message. They are only needed if this run didn't claim the draft. */
  z.object({ type: z.literal('sent'), id: z.string(), words: z.string().optional() }),
  z.object({ type: z.literal('update'), id: z.string(), set: CHANGEABLE, at: z.number().optional(), unset: z.array(REMOVABLE).optional() }),
])
export type DraftOp = z.infer<typeof DraftOpSchema>

export const DraftBatchSchema = createBatchSchema(DraftOpSchema)
export type DraftBatch = OpBatch<DraftOp>
export type DraftsSnapshot = Snapshot<{
  drafts: Draft[]
  /** Whether the drafts folder has been read. Until then, a missing draft may still arrive. */
  areAllHere: boolean
}>

export { NO_DRAFTS } from './empty-stores.ts'

/**
 * Data that was pasted into a draft, to be written to its folder. `itemId` identifies the paste, so that repeating the request writes the
 * same file.
 */
export const StageRequestSchema = z.intersection(
  z.object({ draftId: z.string().min(1), itemId: z.string().min(1), name: z.string().min(1) }),
  z.union([
    z.object({
      /** In Base64. */
      content: z.string(),
      /** How many bytes were written before. Missing for the first part. */
      from: z.int().positive().optional(),
    }),
    /** The path of a file to copy, which may soon be gone. */
    z.object({ copyOf: z.string().min(1) }),
  ]),
)
export type StageRequest = z.infer<typeof StageRequestSchema>
export type StagedItem = { path: string; size: number }

/** An entry of a draft's folder that should move to the system's trash. Without a path, the whole draft with its words. */
/** `forGood` deletes a whole draft that no trash can take, which the person has agreed to. */
export const TrashRequestSchema = z.object({
  draftId: z.string().min(1),
  path: z.string().min(1).optional(),
  forGood: z.boolean().optional(),
})
/** Begins the error's message if no trash can take the draft. */
export const NO_TRASH = 'NO_TRASH: '
export type TrashRequest = z.infer<typeof TrashRequestSchema>

/** Returns the drafts after the ops. An op for a missing id has no effect. */
export function applyDraftOps(drafts: readonly Draft[], ops: readonly DraftOp[]): Draft[] {
  return ops.reduce(applyDraftOp, [...drafts])
}

function applyDraftOp(drafts: Draft[], op: DraftOp): Draft[] {
  const changed = (id: string, change: (draft: Draft) => Draft) => drafts.map((draft) => (draft.id === id ? change(draft) : draft))
  switch (op.type) {
    case 'create':
      return drafts.some(({ id }) => id === op.draft.id) ? drafts : [...drafts, op.draft]
    case 'claim':
      return changed(op.id, (draft) => ({ ...draft, sendingTo: op.chatId, updatedAt: op.at, words: op.words }))
    case 'release':
      return changed(op.id, (draft) => updated(draft, { unset: ['mayBeSent', 'sendingTo'] }))
    case 'remove':
    case 'sent':
      return drafts.filter(({ id }) => id !== op.id)
    case 'update':
      return changed(op.id, (draft) => updated(draft, op))
  }
}

function updated(draft: Draft, { set = {}, at, unset = [] }: Partial<Extract<DraftOp, { type: 'update' }>>): Draft {
  // An undefined field changes nothing. Fields are removed with `unset`.
  const given = Object.fromEntries(Object.entries(set).filter(([, value]) => value !== undefined))
  const next: Draft = { ...draft, ...given, ...(at === undefined ? {} : { updatedAt: at }) }
  for (const field of unset) delete next[field]
  return next
}
