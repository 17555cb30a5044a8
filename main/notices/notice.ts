import { z } from 'zod'

const time = z.iso.datetime({ offset: true })
const label = z.string()

/** What a notice's button opens: a page of the web, a screen of the app, or a page of Settings with a row to light. */
const ActionSchema = z.union([
  z.object({ label, url: z.url({ protocol: /^https?$/ }) }),
  z.object({ label, settings: z.enum(['Account', 'Permissions', 'Providers']), setting: z.string().optional() }),
])

/** As the notices service publishes it. A button that this build can't read is left out, and the notice kept. */
const NoticeSchema = z.object({
  id: z.string().min(1),
  kind: z.enum(['account', 'update', 'whats-new', 'announcement', 'security']),
  /** `info` is a dot on the bell; `important` also one toast; `critical` one that stays until it is closed. */
  severity: z.enum(['info', 'important', 'critical']),
  title: z.string(),
  body: z.string(),
  publishedAt: time,
  endsAt: time.optional(),
  action: ActionSchema.optional().catch(undefined),
})
type ServiceNotice = z.infer<typeof NoticeSchema>
export type Notice = Omit<ServiceNotice, 'action'> & { action?: z.infer<typeof ActionSchema> | { label: string; href: string } }
export type ListedNotice = Notice & { seen: boolean }

/** Each notice is read by itself: one that this build can't read takes no other away. */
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

const MoveNotMadeSchema = z.object({ at, isFull: z.boolean(), to: z.string() })
export type MoveNotMade = z.infer<typeof MoveNotMadeSchema>

export const NoticesStoreSchema = z.object({
  /** Chats that look empty, since what they are kept in could not be taken over. */
  chatsLeftBehind: z
    .object({ at, count: z.number().int().min(1) })
    .optional()
    .catch(undefined),
  /** Chats whose folders belong to another account. */
  chatsClosed: z
    .object({ at, count: z.number().int().min(1) })
    .optional()
    .catch(undefined),
  /** Files that were saved while a message took copies of them: what was written last is in the trash. */
  changedWhileSent: z
    .object({ at, names: z.array(z.string()).min(1) })
    .optional()
    .catch(undefined),
  /** A file that somebody wrote after a save of it was cut off, and where its text from before is. */
  earlierText: z.object({ at, file: z.string(), place: z.string() }).optional().catch(undefined),
  /** The service answers anew only to another tag. What one version could not read, the next may, so a tag counts for its reader alone. */
  etag: z.string().optional(),
  readBy: z.string().optional(),
  /** A workspace's folder that had lost its records, and was begun anew. */
  startedOver: z.object({ at, path: z.string() }).optional().catch(undefined),
  /** The person's folder stayed where it was. */
  moveNotMade: MoveNotMadeSchema.optional().catch(undefined),
  fetchedAt: at.default(0),
  marks: z.record(z.string(), NoticeMarksSchema).default({}),
  notices: z.array(NoticeSchema).default([]),
  pollAfter: z.number().positive().default(DEFAULT_POLL_SECONDS),
  /** Accounts whose sign-in ended without the person asking, by connection. */
  signedOut: z.record(z.string(), SignedOutSchema).default({}).catch({}),
  /** An install after which the app came up on the version that it should have replaced. */
  installFailed: z.object({ at, from: z.string(), to: z.string() }).optional().catch(undefined),
  updated: z.object({ asked: z.boolean().optional(), at, from: z.string(), restarted: z.boolean().optional(), to: z.string() }).optional(),
})
export type NoticesState = z.infer<typeof NoticesStoreSchema>
