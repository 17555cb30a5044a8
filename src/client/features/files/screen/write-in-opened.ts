import { takeCaret, writeInOpen, writeOnceOpen } from '../../../common/files/live/write-once-open.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../common/files/open/scroll-open-file.ts'
import { isShowing } from '../../documents/viewers/states/held-file.tsx'

/**
 * Gives the keyboard to a text that the person has just opened beside the rows, which get no further key. `part` is the part of the screen
 * with the file, in which the person may have clicked. If nobody can write in it after all, `goBack` returns the keyboard.
 */
export function writeInOpened(part: HTMLElement, hostPath: string, goBack: () => void, clicked?: { x: number; y: number }): void {
  writeOnceOpen(hostPath, clicked)
  if (writeInOpen(part, hostPath)) return
  part.focus({ preventScroll: true })
  const look = () => {
    // The text has the caret, or the person has gone on.
    if (document.activeElement !== part) return
    if (!isDrawn(part)) return void requestAnimationFrame(look)
    takeCaret(hostPath)
    goBack()
  }
  requestAnimationFrame(look)
}

/** Whether the part of the screen shows something of its file yet. */
export function isDrawn(part: HTMLElement): boolean {
  const view = part.querySelector(`[${FILE_SCROLLER_ATTRIBUTE}]`)
  return view ? isShowing(view) : part.textContent !== ''
}
