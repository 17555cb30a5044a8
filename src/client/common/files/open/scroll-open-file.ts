import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'

/** Marks the element that scrolls a file viewer's document. */
export const FILE_SCROLLER_ATTRIBUTE = 'data-file-scroller'
/** How much of the visible part a press of Space scrolls by. A few lines remain, so that the reader doesn't lose their place. */
const PAGE_FRACTION = 0.875

type SpacePress = { event: KeyboardEvent; file?: Element | null; folder?: Element | null }

/**
 * Scrolls the file that is open next to a folder when Space is pressed in the folder's list. If it returns true, the caller must treat the
 * key press as handled.
 */
export function scrollOpenFileOnSpace({ event, file, folder }: SpacePress): boolean {
  const { altKey, ctrlKey, key, metaKey, shiftKey, target } = event
  if (key !== ' ' || altKey || ctrlKey || metaKey) return false
  const isInList =
    target instanceof Element && folder?.contains(target) && !isTypingTarget(target) && target.closest('[data-file-system-listing]')
  // An editor that scrolls itself is inside the viewer's own scroller.
  const scroller = isInList ? Array.from(file?.querySelectorAll(`[${FILE_SCROLLER_ATTRIBUTE}]`) ?? []).at(-1) : undefined
  if (!scroller) return false
  scroller.scrollBy({ behavior: 'instant', top: (shiftKey ? -1 : 1) * scroller.clientHeight * PAGE_FRACTION })
  return true
}
