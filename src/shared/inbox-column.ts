import { APP_TABS_KEY, WINDOW_KEPT_FILE, type KeptState } from './kept-files.ts'

// The width of the inbox column, for the window and for its first frame.

/** In layout pixels, like all widths here. */
export const INBOX_WIDTH = { first: 296, narrowest: 224, widest: 416 } as const
export const INBOX_OPEN_KEY = 'inbox-open.v1'
export const INBOX_WIDTH_KEY = 'inbox-width.v1'

/** In a narrower window, there is no room for a column next to the chat. */
const NARROW_WINDOW_PX = 1000
export const isNarrowWindow = (width: number, zoom: number): boolean => width / zoom < NARROW_WINDOW_PX

export const inboxWidthOf = (kept: unknown): number =>
  typeof kept === 'number' && Number.isFinite(kept)
    ? Math.min(INBOX_WIDTH.widest, Math.max(INBOX_WIDTH.narrowest, kept))
    : INBOX_WIDTH.first

/** Returns the column's width in a new window. 0 if the column is closed, or if the window doesn't open with the chats. */
export function firstInboxWidth(kept: KeptState, window: { width: number; zoom: number }): number {
  const own = kept[WINDOW_KEPT_FILE]
  const isShut = own?.[INBOX_OPEN_KEY] === false
  return isShut || isNarrowWindow(window.width, window.zoom) || !isAtChats(own?.[APP_TABS_KEY])
    ? 0
    : inboxWidthOf(kept.layout?.[INBOX_WIDTH_KEY])
}

function isAtChats(strip: unknown): boolean {
  const { selectedId, tabs } = (strip ?? {}) as { selectedId?: unknown; tabs?: unknown }
  const up = Array.isArray(tabs) ? (tabs as { id?: unknown; pathname?: unknown }[]).find((tab) => tab?.id === selectedId) : undefined
  return typeof up?.pathname !== 'string' || /^\/(?:chats|new-tab|tasks)\b/.test(up.pathname)
}
