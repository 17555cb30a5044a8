import type { EditorView } from '@milkdown/kit/prose/view'
import { Selection } from '@milkdown/kit/prose/state'

/** A key that moves through what stands above a composer, as it would if the keyboard were there. */
export type ReadingKey = 'PageUp' | 'PageDown' | 'Home' | 'End'

type Pressed = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'metaKey' | 'repeat' | 'shiftKey'>
/** What a key could move through in the words themselves. */
export type RoomInWords = { isLongerThanBox: boolean; isAtStart: boolean; isAtEnd: boolean }

/**
 * The keyboard rests in the composer, so a key that finds nothing to move through there is about the chat. Pages turn in the words
 * for as long as they are longer than their box; the way to either end goes on from where the words end.
 */
export function readingKeyOf({ altKey, ctrlKey, key, metaKey, repeat, shiftKey }: Pressed, isMac: boolean, room: RoomInWords) {
  if (altKey || shiftKey) return undefined
  if (key === 'PageUp' || key === 'PageDown') return ctrlKey || metaKey || room.isLongerThanBox ? undefined : key
  const leaps: Partial<Record<string, ReadingKey>> = isMac ? { ArrowUp: 'Home', ArrowDown: 'End' } : { Home: 'Home', End: 'End' }
  const leap = (isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey) ? leaps[key] : undefined
  // One that is still held down has just brought the caret there.
  return leap && !repeat && (leap === 'Home' ? room.isAtStart : room.isAtEnd) ? leap : undefined
}

export function roomInWords({ dom, state: { doc, selection } }: EditorView): RoomInWords {
  const frame = dom.parentElement
  const { clientHeight = 0, scrollHeight = 0, scrollTop = 0 } = frame ?? {}
  const isAt = (end: Selection) => selection.empty && selection.head === end.head
  return {
    isLongerThanBox: scrollHeight > clientHeight + 1,
    isAtStart: isAt(Selection.atStart(doc)) && scrollTop <= 1,
    isAtEnd: isAt(Selection.atEnd(doc)) && scrollTop + clientHeight >= scrollHeight - 1,
  }
}
