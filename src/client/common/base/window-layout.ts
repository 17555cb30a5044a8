import { INBOX_OPEN_KEY, INBOX_WIDTH, INBOX_WIDTH_KEY, inboxWidthOf } from '../../../shared/inbox-column.ts'
import { WINDOW_KEPT_FILE, ZOOM_KEY } from '../../../shared/kept-files.ts'
import { clampZoom, ZOOM_DEFAULT } from '../../../shared/zoom.ts'
import { keptAtom } from './kept-state.ts'

/** The interface's own zoom, shared by all windows. Stored values are limited to a range in which a window stays usable. */
export const zoomAtom = keptAtom<number>('view', ZOOM_KEY, ZOOM_DEFAULT, clampZoom)

export const inboxOpenAtom = keptAtom<boolean>(WINDOW_KEPT_FILE, INBOX_OPEN_KEY, true)

/** The width of the inbox column in CSS pixels. */
export const inboxWidthAtom = keptAtom<number>('layout', INBOX_WIDTH_KEY, INBOX_WIDTH.first, inboxWidthOf)
