import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { carried } from './moved-files.ts'

/** Afterwards, the file that opens may be one that the person only wants to read, unless they have written something by then. */
const OPENS_WITHIN_MS = 5000

/** Lets the person write at the start of a file that is about to open. What they type until then goes there too. */
export function writeOnceOpen(hostPath: string): void {
  const caret = { anchor: 0, head: 0, typed: '' }
  carried.set(hostPath, caret)
  const waiting = new AbortController()
  const end = () => {
    waiting.abort()
    // What was typed still goes into the file, however late that opens.
    if (caret.typed === '' && carried.get(hostPath) === caret) carried.delete(hostPath)
  }
  const late = setTimeout(() => caret.typed === '' && end(), OPENS_WITHIN_MS)
  const { signal } = waiting
  signal.addEventListener('abort', () => clearTimeout(late))
  addEventListener('pointerdown', end, { capture: true, signal })
  addEventListener(
    'keydown',
    (event) => {
      // The editor has taken the caret.
      if (carried.get(hostPath) !== caret) return end()
      const { altKey, ctrlKey, defaultPrevented, key, metaKey, target } = event
      // A letter that somebody else has captured comes by itself.
      if (defaultPrevented || isTypingTarget(target) || altKey || ctrlKey || metaKey || key.length !== 1) return undefined
      caret.typed += key
      event.preventDefault()
      return event.stopImmediatePropagation()
    },
    { capture: true, signal },
  )
}
