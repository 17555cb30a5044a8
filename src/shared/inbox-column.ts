import { APP_TABS_KEY, WINDOW_KEPT_FILE, type KeptState } from './kept-files.ts'

// The inbox column's room, as the window draws it and as it stands in the window's first frame.

/** In layout pixels, as all widths here. */
export const INBOX_WIDTH = { first: 296, narrowest: 224, widest: 416 } as const
export const INBOX_OPEN_KEY = 'inbox-open.v1'
export const INBOX_WIDTH_KEY = 'inbox-width.v1'

/** Under this width a window has no room for a column beside its chat. */
const NARROW_WINDOW_PX = 1000
export const isNarrowWindow = (width: number, zoom: number): boolean => width / zoom < NARROW_WINDOW_PX

export const inboxWidthOf = (kept: unknown): number =>
  typeof kept === 'number' && Number.isFinite(kept)
    ? Math.min(INBOX_WIDTH.widest, Math.max(INBOX_WIDTH.narrowest, kept))
    : INBOX_WIDTH.first

/** How wide the column stands in a window that comes up: not at all where it is shut, or where another place than the chats is up. */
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
