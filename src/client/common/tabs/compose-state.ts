import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { atom } from 'jotai'
import { z } from 'zod'
import { COMPOSE_KEY, WINDOW_KEPT_FILE } from '../../../shared/kept-files.ts'
import { draftGroupOf, draftOfGroup } from '../../../shared/tab-groups.ts'
import { keptAtom } from '../base/kept-state.ts'

const STATE = {
  /** Minimised to a bar at the bottom of the window. */
  isDown: z.boolean().optional(),
  /** Begun with "Ask", about something on screen. Its chat is minimised once the person goes elsewhere, until they open it again. */
  isAsked: z.boolean().optional(),
}
const ComposeEntrySchema = z.discriminatedUnion('kind', [
  /** A message that is being written. */
  z.object({ kind: z.literal('draft'), draftId: z.string().min(1), ...STATE }),
  z.object({ kind: z.literal('chat'), chatId: ChatIdSchema, ...STATE }),
])
/** A small window above the screens of this window. */
export type ComposeEntry = z.infer<typeof ComposeEntrySchema>
type Entries = readonly ComposeEntry[]

const readEntries = (kept: unknown): Entries =>
  Array.isArray(kept) ? kept.flatMap((entry) => ComposeEntrySchema.safeParse(entry).data ?? []) : []

/** The small windows in this window, newest last. */
export const composeAtom = keptAtom<Entries>(WINDOW_KEPT_FILE, COMPOSE_KEY, [], readEntries)

/** The tab group that identifies an entry: that of its draft or chat. */
export const groupOfEntry = (entry: ComposeEntry): string => (entry.kind === 'chat' ? entry.chatId : draftGroupOf(entry.draftId))

/** The drafts that are open in small windows, read from the saved state of all windows. */
export const floatingDrafts = (windows: readonly unknown[]): ReadonlySet<string> =>
  new Set(windows.flatMap(readEntries).flatMap((entry) => (entry.kind === 'draft' ? entry.draftId : [])))

export const composeGroupsAtom = atom((get): ReadonlySet<string> => new Set(get(composeAtom).map(groupOfEntry)))

/** The width of the chat on this window's screen, with its tabs. Small windows leave its reply box free. */
export const chatBelowAtom = atom<number | undefined>(undefined)

/** Keeps a chat beside the small windows, as far as that leaves it wide enough to read. Its reply box is always at the foot, where they are. */
export const chatBesideSmallWindows = (narrowestPx: number) => ({
  paddingRight: `min(var(--small-windows, 0px), max(0px, 100% - ${narrowestPx}px))`,
})

/**
 * Keeps a file beside the small windows, or leaves it its full width where it would get too narrow: it can be scrolled, and squeezed in part
 * it would still be covered.
 */
export const besideSmallWindows = (narrowestPx: number) => ({
  paddingRight: `clamp(0px, (100% - var(--small-windows, 0px) - ${narrowestPx - 1}px) * 9999, var(--small-windows, 0px))`,
})

/** Moves an entry to the end as the newest, or adds it. A minimised one is opened again. */
export function raise(entries: Entries, entry: ComposeEntry): Entries {
  const { isDown: _isDown, ...up } = entry
  return [...remove(entries, groupOfEntry(entry)), up]
}

export function remove(entries: Entries, group: string): Entries {
  const next = entries.filter((entry) => groupOfEntry(entry) !== group)
  return next.length === entries.length ? entries : next
}

/** Minimises an entry. Only the latest chat has a bar, because the others are in the list of chats. */
export function minimize(entries: Entries, group: string): Entries {
  const isChat = draftOfGroup(group) === undefined
  return entries.flatMap((entry) => {
    if (groupOfEntry(entry) === group) return { ...entry, isDown: true }
    return isChat && entry.kind === 'chat' && entry.isDown ? [] : entry
  })
}

type Elsewhere = {
  /** What the window shows now. */
  groupOnScreen?: string
  /** Whether the person still writes or reads in a chat's small window. */
  isInUse: (chat: ChatId) => boolean
}

/** When the person goes elsewhere, minimises the chats begun with "Ask". A chat that they have gone to needs no bar either. */
export function leaveAsked(entries: Entries, { groupOnScreen, isInUse }: Elsewhere): Entries {
  const isShown = (entry: ComposeEntry) => entry.kind === 'chat' && entry.chatId === groupOnScreen && (entry.isAsked || entry.isDown)
  const others = entries.some(isShown) ? entries.filter((entry) => !isShown(entry)) : entries
  return others
    .flatMap((entry) => (entry.kind === 'chat' && entry.isAsked && !entry.isDown && !isInUse(entry.chatId) ? entry.chatId : []))
    .reduce<Entries>(minimize, others)
}

const replace = (entries: Entries, group: string, next: ComposeEntry): Entries =>
  entries.map((entry) => {
    const { isAsked, isDown } = entry
    return groupOfEntry(entry) === group ? { ...next, ...(isAsked && { isAsked }), ...(isDown && { isDown }) } : entry
  })

/** When a draft is sent, its chat takes the draft's place. */
export const becomeChat = (entries: Entries, draftId: string, chatId: ChatId): Entries =>
  replace(entries, draftGroupOf(draftId), { kind: 'chat', chatId })
/** Restores the draft when its message couldn't be saved. */
export const becomeDraft = (entries: Entries, chatId: ChatId, draftId: string): Entries =>
  replace(entries, chatId, { kind: 'draft', draftId })
