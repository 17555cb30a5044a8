import { isTypingTarget } from '../tools/is-typing-target.ts'

/** Gives a paste to what has the focus, if the browser has brought it elsewhere. */
export function pasteIntoFocused({ clipboardData }: ClipboardEvent): void {
  const holder = document.activeElement
  if (!holder || !clipboardData) return
  const how = { bubbles: true, cancelable: true, composed: true }
  const isUntaken = holder.dispatchEvent(new ClipboardEvent('paste', { ...how, clipboardData }))
  if (isUntaken && isTypingTarget(holder)) document.execCommand('insertText', false, clipboardData.getData('text/plain'))
}
