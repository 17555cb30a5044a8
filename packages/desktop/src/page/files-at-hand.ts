import { GUEST_NEWS, type DragNews } from './guest-news.ts'
import { link } from './live-link.ts'

/** Returns the files that the main process handed to the page under a key. Empty until they have arrived. */
export const filesAtHand = (key: number): readonly File[] => (link.atHand?.key === key ? link.atHand.files : [])

/**
 * Call this when a drag of the files under a key starts. The browser doesn't let one page drag files into another, so until the drag ends, the
 * main process hands them to the guests on which they are dropped.
 */
export function dragIntoGuests(key: number): void {
  tell({ kind: 'drag', key })
  addEventListener('dragend', () => tell({ kind: 'drag' }), { capture: true, once: true })
}

const tell = (news: DragNews) => void dispatchEvent(new CustomEvent(GUEST_NEWS, { detail: JSON.stringify(news) }))
