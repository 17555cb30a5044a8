import { isTypingTarget } from '../../lib/is-typing-target.ts'

/** Marks the element in which a file viewer scrolls its document. */
export const FILE_SCROLLER_ATTRIBUTE = 'data-file-scroller'
/** How much of what is seen a press of Space moves on: a few lines stay for the eye. */
const PAGE_FRACTION = 0.875

type SpacePress = { event: KeyboardEvent; file?: Element | null; folder?: Element | null }

/** Moves the file that is open beside a folder when Space is pressed in the folder's list. The caller takes the press when it did. */
export function scrollOpenFileOnSpace({ event, file, folder }: SpacePress): boolean {
  const { altKey, ctrlKey, key, metaKey, shiftKey, target } = event
  if (key !== ' ' || altKey || ctrlKey || metaKey) return false
  const isInList =
    target instanceof Element && folder?.contains(target) && !isTypingTarget(target) && target.closest('[data-file-system-listing]')
  // An editor that scrolls by itself lies inside the viewer's own scroller.
  const scroller = isInList ? Array.from(file?.querySelectorAll(`[${FILE_SCROLLER_ATTRIBUTE}]`) ?? []).at(-1) : undefined
  if (!scroller) return false
  scroller.scrollBy({ behavior: 'instant', top: (shiftKey ? -1 : 1) * scroller.clientHeight * PAGE_FRACTION })
  return true
}
