import { kindOfFile } from '@tesselwick/shared/kinds-of-file.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { isShown } from '../../../kit/keyboard-focus/person-writes.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { getFileType, isToldByBytes } from '../../file-visuals/file-kinds.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../open/scroll-open-file.ts'
import { carried, takeCaret, type Caret } from './moved-files.ts'

// A text that the person opens gets the caret. Its editor takes a moment, in which they may already write.

/** Afterwards, the file that opens may be one that the person only wants to read, unless they have written something by then. */
const OPENS_WITHIN_MS = 5000
const LOADING = '[data-file-loading]'
const MODIFIER = /^(?:Alt\w*|Control|Meta|Shift)$/
const EDITS = /^(?:Backspace|Delete|Enter)$/
const PRESSES = /^(?:Enter| )$/

/** Whether a file opens as a text to write in, as far as its name tells. */
export function isTextToWriteIn(hostPath: string): boolean {
  const file = { filename: nameOf(hostPath) }
  return isToldByBytes(file) || /^(?:code|markdown|text)$/.test(kindOfFile(getFileType(file)).viewer ?? '')
}

/**
 * Lets the person write at the start of a text that is about to open. What they press until then goes there too. Does nothing for other
 * files.
 */
export function writeOnceOpen(hostPath: string): void {
  if (!isTextToWriteIn(hostPath)) return
  ignoreHeldKey()
  const pressed: KeyboardEvent[] = []
  const waiting = new AbortController()
  const { signal } = waiting
  let isTaken = false
  const caret: Caret = {
    anchor: 0,
    head: 0,
    onTaken() {
      isTaken = true
      pressNext()
    },
  }
  // Editors learn of a letter after it was added, so the next key has to wait for that, also if it is pressed only now.
  const pressNext = () =>
    void setTimeout(() => {
      const next = pressed.shift()
      if (!next) return waiting.abort()
      pressAgain(next)
      return pressNext()
    })
  carried.set(hostPath, caret)
  const giveUp = () => {
    waiting.abort()
    if (carried.get(hostPath) === caret) carried.delete(hostPath)
  }
  // What was typed still goes into the text, however late that opens.
  const late = setTimeout(() => !(pressed.length && document.querySelector(LOADING)) && giveUp(), OPENS_WITHIN_MS)
  signal.addEventListener('abort', () => clearTimeout(late))
  addEventListener(
    'pointerdown',
    (event) => {
      const isInView = event.target instanceof Element && event.target.closest(`[${FILE_SCROLLER_ATTRIBUTE}]`) !== null
      // Where the file is opening, a click says where to write.
      if (isInView && !isTaken) caret.clicked = { x: event.clientX, y: event.clientY }
      else if (pressed.length) waiting.abort()
      else giveUp()
    },
    { capture: true, signal },
  )
  addEventListener(
    'keydown',
    (event) => {
      if (!isTaken && carried.get(hostPath) !== caret) return waiting.abort()
      const { altKey, ctrlKey, defaultPrevented, isTrusted, key, metaKey, target } = event
      // A letter that somebody else has captured comes by itself, and a key that is pressed again must arrive.
      if (defaultPrevented || !isTrusted || MODIFIER.test(key) || (isTypingTarget(target) && !isTaken)) return undefined
      // The person has gone on to a button meanwhile.
      if (!pressed.length && PRESSES.test(key) && target instanceof Element && target.closest('button')) return giveUp()
      const isShortcut = altKey || ctrlKey || metaKey
      const isForText = isShortcut ? !altKey && key === 'a' : key.length === 1 || EDITS.test(key)
      if (!isForText) return undefined
      if (isTaken || pressed.length || key !== 'Enter') pressed.push(event)
      event.preventDefault()
      return event.stopImmediatePropagation()
    },
    { capture: true, signal },
  )
}

/** Presses a key where the caret is now, with the events that editors expect. */
function pressAgain({ code, ctrlKey, key, keyCode, metaKey, shiftKey }: KeyboardEvent): void {
  const press = (type: string, charCode = 0) => {
    const event = { bubbles: true, cancelable: true, charCode, code, ctrlKey, key, keyCode, metaKey, shiftKey }
    return document.activeElement?.dispatchEvent(new KeyboardEvent(type, event)) ?? false
  }
  const isLetter = key.length === 1 && !ctrlKey && !metaKey
  if (press('keydown') && isLetter && press('keypress', key.charCodeAt(0))) document.execCommand('insertText', false, key)
}

/** The key that opened the text may still be held down, and isn't meant for it. */
function ignoreHeldKey(): void {
  const held = new AbortController()
  const listening = { capture: true, signal: held.signal }
  addEventListener('keyup', () => held.abort(), listening)
  addEventListener(
    'keydown',
    (event) => {
      if (!event.repeat) return held.abort()
      event.preventDefault()
      return event.stopImmediatePropagation()
    },
    listening,
  )
}

const texts = new WeakMap<Element, () => void>()

/** Registers how an open text takes the caret, where that is in it. */
export const registerText = (text: Element, write: () => void): void => void texts.set(text, write)

/** Gives the caret to a text that was already open in a part of the screen when the person opened it. Returns false if it wasn't. */
export function writeInOpen(part: Element, hostPath: string): boolean {
  const write =
    carried.has(hostPath) &&
    Array.from(part.querySelectorAll('[contenteditable=true]'))
      .filter(isShown)
      .map((text) => texts.get(text))
      .find(Boolean)
  if (!write) return false
  const caret = takeCaret(hostPath)
  write()
  caret?.onTaken?.()
  return true
}
