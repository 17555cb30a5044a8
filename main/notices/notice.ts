import { isRecord } from '@tesselwick/shared/is-record.ts'
import { z } from 'zod'

const time = z.iso.datetime({ offset: true })
const label = z.string()

/** What a notice's button opens: a web page, a screen of the app, or a page of Settings with a row to highlight. */
const ActionSchema = z.union([
  z.object({ label, url: z.url({ protocol: /^https?$/ }) }),
  z.object({ label, settings: z.enum(['Account', 'Permissions', 'Providers']), setting: z.string().optional() }),
])

/** A notice as published by the notices service. If this build can't read its button, only the button is left out. */
const NoticeSchema = z.object({
  id: z.string().min(1),
  kind: z.enum(['account', 'update', 'whats-new', 'announcement', 'security']),
  /** `info` adds a dot to the bell; `important` also shows one toast; `critical` shows one that stays until it is closed. */
  severity: z.enum(['info', 'important', 'critical']),
  title: z.string(),
  body: z.string(),
  publishedAt: time,
  endsAt: time.optional(),
  action: ActionSchema.optional().catch(undefined),
})
type ServiceNotice = z.infer<typeof NoticeSchema>
/** `place` copies or moves these into the folder. */
type OwnAction =
  | { label: string; href: string }
  | { label: string; settings: 'Storage'; setting: string }
  | { label: string; place: { folder: string; op: 'copy' | 'move'; paths: string[] } }
export type Notice = Omit<ServiceNotice, 'action'> & { action?: z.infer<typeof ActionSchema> | OwnAction }
export type ListedNotice = Notice & { seen: boolean }

/** Each notice is validated separately, so that one this build can't read doesn't affect the others. */
export const NoticesResponseSchema = z.object({
  notices: z.array(z.unknown()).transform((all) => all.flatMap((one) => NoticeSchema.safeParse(one).data ?? [])),
  pollAfter: z.number().positive(),
})

const at = z.number()
const SignedOutSchema = z.object({
  at,
  label: z.string().optional(),
  type: z.enum(['chatgpt-account', 'claude-account', 'grok-account']),
})
export type SignedOutRecord = z.infer<typeof SignedOutSchema>
const NoticeMarksSchema = z.object({ seenAt: at.optional(), toastedAt: at.optional(), dismissedAt: at.optional() })
export type NoticeMark = keyof z.infer<typeof NoticeMarksSchema>

const DEFAULT_POLL_SECONDS = 6 * 3600

/** `uncopied` is the path of a file without which the folder can't move. */
const MoveNotMadeSchema = z.object({ at, isFull: z.boolean(), to: z.string(), uncopied: z.string().optional() })
export type MoveNotMade = z.infer<typeof MoveNotMadeSchema>

/** Earlier versions kept one list for all workspaces. It counts for the next one that is opened. */
const SignedOutByWorkspaceSchema = z.preprocess(
  (value) =>
    isRecord(value) && Object.values(value).some((each) => isRecord(each) && 'type' in each) ? { [ANY_WORKSPACE]: value } : value,
  z.record(z.string(), z.record(z.string(), SignedOutSchema)),
)
export const ANY_WORKSPACE = ''

/** `counted` is how many tokens the server read of a request with far more. */
const SmallWindowSchema = z.object({ at, counted: z.number(), model: z.string(), server: z.string() })
export type SmallWindow = z.infer<typeof SmallWindowSchema>

export const NoticesStoreSchema = z.object({
  /** Chats whose folders belong to another user of the computer. */
  chatsClosed: z
    .object({ at, count: z.number().int().min(1) })
    .optional()
    .catch(undefined),
  /** Files that were saved while a message was copying them. The latest text is in the trash. */
  changedWhileSent: z
    .object({ at, names: z.array(z.string()).min(1) })
    .optional()
    .catch(undefined),
  /** Copying or moving that ended with the app, with what is in its new place and what isn't. */
  cutOffPlacings: z
    .array(z.object({ at, folder: z.string(), op: z.enum(['copy', 'move']), placed: z.array(z.string()), missing: z.array(z.string()) }))
    .default([])
    .catch([]),
  /** Files that were changed after a save of them was interrupted, each with the place of its earlier text. */
  earlierTexts: z
    .array(z.object({ at, file: z.string(), place: z.string() }))
    .default([])
    .catch([]),
  /**
   * The service answers with content only if the tag differs. The next version may be able to read what this one couldn't, so a tag counts
   * only for the version in `readBy`.
   */
  etag: z.string().optional(),
  readBy: z.string().optional(),
  /** A workspace folder that had lost its records and got new ones, with the id of these. */
  startedOver: z.object({ at, path: z.string(), recordsId: z.string().optional() }).optional().catch(undefined),
  /** The person's folder couldn't be moved and is still where it was. */
  moveNotMade: MoveNotMadeSchema.extend({ from: z.string().optional(), workspace: z.string().optional() }).optional().catch(undefined),
  fetchedAt: at.default(0),
  marks: z.record(z.string(), NoticeMarksSchema).default({}),
  notices: z.array(NoticeSchema).default([]),
  pollAfter: z.number().positive().default(DEFAULT_POLL_SECONDS),
  /** Accounts that were signed out without the person asking, by workspace and connection. */
  signedOut: SignedOutByWorkspaceSchema.default({}).catch({}),
  /** An update after which the app still started in the old version. */
  installFailed: z.object({ at, from: z.string(), to: z.string() }).optional().catch(undefined),
  /** Drafts that another device asked this computer to send, and that it couldn't. */
  unsentDrafts: z
    .array(z.object({ at, draftId: z.string(), href: z.string(), reason: z.string(), words: z.string(), workspace: z.string() }))
    .default([])
    .catch([]),
  /** Models whose server drops the beginning of requests, by their address. */
  smallWindows: z.record(z.string(), SmallWindowSchema).default({}).catch({}),
  /** What has kept a downloaded update from being installed for days. */
  updateWaits: z.object({ at, from: z.string(), to: z.string(), what: z.string() }).optional().catch(undefined),
  updated: z.object({ asked: z.boolean().optional(), at, from: z.string(), restarted: z.boolean().optional(), to: z.string() }).optional(),
})
export type NoticesState = z.infer<typeof NoticesStoreSchema>
