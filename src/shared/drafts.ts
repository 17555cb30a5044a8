import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { createBatchSchema, type OpBatch, type Snapshot } from './op-batches.ts'

/** A file or folder of this computer, by its absolute path. */
const DraftPathSchema = z.object({ kind: z.enum(['file', 'folder']), path: z.string().min(1) })
export type DraftPath = z.infer<typeof DraftPathSchema>

/** What goes with a draft from elsewhere. */
export const DraftContextSchema = z.union([
  z.object({ kind: z.literal('chat'), chat: ChatIdSchema }),
  z.object({ kind: z.literal('link'), url: z.string().min(1) }),
  DraftPathSchema,
])
export type DraftContext = z.infer<typeof DraftContextSchema>

/** A message that is not sent yet, as the main process and the windows hold it. */
const DraftSchema = z.object({
  id: z.string().min(1),
  words: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  /** The chat it replies in; without one it starts a new chat. */
  chatId: ChatIdSchema.optional(),
  /** The chat it is on its way into, from its claim until it is sent or released. */
  sendingTo: ChatIdSchema.optional(),
  /** The computer that another device asked to send it. */
  sendOn: z.string().optional(),
  projectId: z.string().optional(),
  /** A suggested project is not kept on disk. */
  projectSource: z.enum(['chosen', 'suggested']).optional(),
  context: z.array(DraftContextSchema).optional(),
  /** What the composer shows attached. */
  attached: z.array(DraftPathSchema).optional(),
  /** What the draft's own folder holds, as last read. */
  inFolder: z.array(DraftPathSchema).optional(),
  folder: z.string().optional(),
  /** Something that lies elsewhere goes with it: it is kept also without words. */
  holdsMore: z.boolean().optional(),
})
export type Draft = z.infer<typeof DraftSchema>

const CHANGEABLE = DraftSchema.omit({ id: true }).partial()
const REMOVABLE = DraftSchema.omit({ id: true, words: true, createdAt: true, updatedAt: true }).keyof()

const DraftOpSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('create'), draft: DraftSchema }),
  /** The words being sent, and the chat they go to: on disk before the message is made. */
  z.object({ type: z.literal('claim'), id: z.string(), chatId: ChatIdSchema, at: z.number(), words: z.string() }),
  z.object({ type: z.literal('release'), id: z.string() }),
  z.object({ type: z.literal('remove'), id: z.string() }),
  z.object({ type: z.literal('sent'), id: z.string() }),
  z.object({ type: z.literal('update'), id: z.string(), set: CHANGEABLE, at: z.number().optional(), unset: z.array(REMOVABLE).optional() }),
])
export type DraftOp = z.infer<typeof DraftOpSchema>

export const DraftBatchSchema = createBatchSchema(DraftOpSchema)
export type DraftBatch = OpBatch<DraftOp>
export type DraftsSnapshot = Snapshot<{
  drafts: Draft[]
  /** Whether the drafts folder has been read. Until then a draft that is missing here may still come. */
  areAllHere: boolean
}>

export { NO_DRAFTS } from './empty-stores.ts'

/** Bytes pasted into a draft, to be written into its folder. `itemId` names the paste, so that a repeat lands in the same file. */
export const StageRequestSchema = z.object({
  draftId: z.string().min(1),
  itemId: z.string().min(1),
  name: z.string().min(1),
  /** In Base64. */
  content: z.string(),
  /** How many bytes of it were written before; none when this is the beginning. */
  from: z.int().positive().optional(),
})
export type StageRequest = z.infer<typeof StageRequestSchema>
export type StagedItem = { path: string; size: number }

/** An entry of a draft's folder, to be moved to the system's trash. */
export const TrashRequestSchema = z.object({ draftId: z.string().min(1), path: z.string().min(1) })
export type TrashRequest = z.infer<typeof TrashRequestSchema>

/** The drafts after the ops. An op on an id that is not there changes nothing. */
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
      return changed(op.id, (draft) => updated(draft, { unset: ['sendingTo'] }))
    case 'remove':
    case 'sent':
      return drafts.filter(({ id }) => id !== op.id)
    case 'update':
      return changed(op.id, (draft) => updated(draft, op))
  }
}

function updated(draft: Draft, { set = {}, at, unset = [] }: Partial<Extract<DraftOp, { type: 'update' }>>): Draft {
  // A field without a value is no change: taking one away is said by `unset`.
  const given = Object.fromEntries(Object.entries(set).filter(([, value]) => value !== undefined))
  const next: Draft = { ...draft, ...given, ...(at === undefined ? {} : { updatedAt: at }) }
  for (const field of unset) delete next[field]
  return next
}
