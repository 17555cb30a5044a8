import type { EditorView } from '@milkdown/kit/prose/view'
import { Selection } from '@milkdown/kit/prose/state'

/** A key that scrolls what is above a composer, as if that had the focus. */
export type ReadingKey = 'PageUp' | 'PageDown' | 'Home' | 'End'

type Pressed = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'metaKey' | 'repeat' | 'shiftKey'>
/** What a key could still scroll or reach in the text itself. */
export type RoomInWords = { isLongerThanBox: boolean; isAtStart: boolean; isAtEnd: boolean }

/**
 * Decides whether a key scrolls the chat above. The focus rests in the composer, so a key that has nothing to move in the text is meant for
 * the chat. Page keys stay in the text while it is longer than its box. Home and End first go to the ends of the text, and then to those of
 * the chat.
 */
export function readingKeyOf({ altKey, ctrlKey, key, metaKey, repeat, shiftKey }: Pressed, isMac: boolean, room: RoomInWords) {
  if (altKey || shiftKey) return undefined
  if (key === 'PageUp' || key === 'PageDown') return ctrlKey || metaKey || room.isLongerThanBox ? undefined : key
  const leaps: Partial<Record<string, ReadingKey>> = isMac ? { ArrowUp: 'Home', ArrowDown: 'End' } : { Home: 'Home', End: 'End' }
  const leap = (isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey) ? leaps[key] : undefined
  // A key that is still held down has only just brought the caret there.
  return leap && !repeat && (leap === 'Home' ? room.isAtStart : room.isAtEnd) ? leap : undefined
}

export function scrollRoomInText({ dom, state: { doc, selection } }: EditorView): RoomInWords {
  const frame = dom.parentElement
  const { clientHeight = 0, scrollHeight = 0, scrollTop = 0 } = frame ?? {}
  const isAt = (end: Selection) => selection.empty && selection.head === end.head
  return {
    isLongerThanBox: scrollHeight > clientHeight + 1,
    isAtStart: isAt(Selection.atStart(doc)) && scrollTop <= 1,
    isAtEnd: isAt(Selection.atEnd(doc)) && scrollTop + clientHeight >= scrollHeight - 1,
  }
}
