import { takeCaret } from '../../../common/files/live/moved-files.ts'
import { writeInOpen, writeOnceOpen } from '../../../common/files/live/write-once-open.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../common/files/open/scroll-open-file.ts'
import { isShowing } from '../../documents/viewers/states/held-file.tsx'

/**
 * Gives the keyboard to a text that the person has just opened beside the rows, which get no further key. `part` is the part of the screen
 * with the file. If nobody can write in it after all, `goBack` returns the keyboard.
 */
export function writeInOpened(part: HTMLElement, hostPath: string, goBack: () => void): void {
  writeOnceOpen(hostPath)
  if (writeInOpen(part, hostPath)) return
  part.focus({ preventScroll: true })
  const look = () => {
    // The text has the caret, or the person has gone on.
    if (document.activeElement !== part) return
    const view = part.querySelector(`[${FILE_SCROLLER_ATTRIBUTE}]`)
    if (!(view ? isShowing(view) : part.textContent)) return void requestAnimationFrame(look)
    takeCaret(hostPath)
    goBack()
  }
  requestAnimationFrame(look)
}
