import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { atom } from 'jotai'
import { z } from 'zod'
import { COMPOSE_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { keptAtom } from '../../../lib/kept-state.ts'

const ComposeEntrySchema = z.discriminatedUnion('kind', [
  /** A message that is being written; put down, it is a bar at the window's foot. */
  z.object({ kind: z.literal('draft'), draftId: z.string().min(1), isDown: z.boolean().optional() }),
  z.object({ kind: z.literal('chat'), chatId: ChatIdSchema }),
])
/** A small window over the screens of this one. */
export type ComposeEntry = z.infer<typeof ComposeEntrySchema>
type Entries = readonly ComposeEntry[]

const readEntries = (kept: unknown): Entries =>
  Array.isArray(kept) ? kept.flatMap((entry) => ComposeEntrySchema.safeParse(entry).data ?? []) : []

/** The window's small windows, the newest last. */
export const composeAtom = keptAtom<Entries>(WINDOW_KEPT_FILE, COMPOSE_KEY, [], readEntries)

/** The tab group by which an entry is found: the draft's or the chat's. */
export const groupOfEntry = (entry: ComposeEntry): string => (entry.kind === 'chat' ? entry.chatId : draftGroupOf(entry.draftId))

/** The drafts that stand in small windows, by what windows keep of these. */
export const floatingDrafts = (windows: readonly unknown[]): ReadonlySet<string> =>
  new Set(windows.flatMap(readEntries).flatMap((entry) => (entry.kind === 'draft' ? entry.draftId : [])))

export const composeGroupsAtom = atom((get): ReadonlySet<string> => new Set(get(composeAtom).map(groupOfEntry)))

/** A new one comes up as the newest, and so does one that was put down. */
export const raise = (entries: Entries, entry: ComposeEntry): Entries => [...remove(entries, groupOfEntry(entry)), entry]

export function remove(entries: Entries, group: string): Entries {
  const next = entries.filter((entry) => groupOfEntry(entry) !== group)
  return next.length === entries.length ? entries : next
}

const replace = (entries: Entries, group: string, next: ComposeEntry): Entries =>
  entries.map((entry) => (groupOfEntry(entry) === group ? next : entry))

export const putDown = (entries: Entries, draftId: string): Entries =>
  replace(entries, draftGroupOf(draftId), { kind: 'draft', draftId, isDown: true })

/** The chat that came of a draft stands where the draft stood. */
export const becomeChat = (entries: Entries, draftId: string, chatId: ChatId): Entries =>
  replace(entries, draftGroupOf(draftId), { kind: 'chat', chatId })
/** Its message could not be written. */
export const becomeDraft = (entries: Entries, chatId: ChatId, draftId: string): Entries =>
  replace(entries, chatId, { kind: 'draft', draftId })
