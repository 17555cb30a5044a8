import { kindOfFile } from '@tesselwick/shared/kinds-of-file.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { passUntilFocused } from '../../../kit/keyboard-focus/keyboard-hold.ts'
import { isShown } from '../../../kit/keyboard-focus/person-writes.ts'
import { LAYER } from '../../../kit/keyboard-focus/screen-home.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { getFileType, isToldByBytes } from '../../file-visuals/file-kinds.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../open/scroll-open-file.ts'

// A text that the person opens gets the caret. Its editor takes a moment, in which they may already write.

/** Afterwards, the file that opens may be one that the person only wants to read, unless they have written something by then. */
const OPENS_WITHIN_MS = 5000
const LOADING = '[data-file-loading]'
const MODIFIER = /^(?:Alt\w*|Control|Meta|Shift)$/
const EDITS = /^(?:Backspace|Delete|Enter|Tab)$/
const PRESSES = /^(?:Enter| )$/
/** How browsers move the caret: where to, and how far without and with the command key. */
const MOVES: Partial<Record<string, readonly [direction: string, near: string, far: string]>> = {
  ArrowDown: ['forward', 'line', 'paragraph'],
  ArrowLeft: ['left', 'character', 'word'],
  ArrowRight: ['right', 'character', 'word'],
  ArrowUp: ['backward', 'line', 'paragraph'],
  End: ['forward', 'lineboundary', 'documentboundary'],
  Home: ['backward', 'lineboundary', 'documentboundary'],
}

type Caret = {
  /** Where in the window the person clicked before the text was drawn. Without it, the caret belongs at the start. */
  clicked: { x: number; y: number } | undefined
  /** What the person has pressed meanwhile, also if they have left the file before it was open, and come back now. */
  pressed: KeyboardEvent[]
  /** What the person has opened over the text meanwhile, such as the search, goes on having the keyboard. */
  over?: HTMLElement
  /** Must be called once the text has the caret. */
  onTaken: () => void
}
/** Carets that wait until their file is open. */
const waitingCarets = new Map<string, Caret>()

/** Returns the caret that is meant for a text, for its editor that has just opened. */
export function takeCaret(hostPath: string): Caret | undefined {
  const caret = waitingCarets.get(hostPath)
  waitingCarets.delete(hostPath)
  const { activeElement: holder } = document
  if (caret && holder instanceof HTMLElement && holder.closest(LAYER)) caret.over = holder
  return caret
}

/** Whether a file opens as a text to write in, as far as its name tells. */
export function isTextToWriteIn(hostPath: string): boolean {
  return isToldByBytes({ filename: nameOf(hostPath) }) || /^(?:code|markdown|text)$/.test(viewerOf(hostPath) ?? '')
}
/** The same for a text or a table. */
export const isFileToWriteIn = (hostPath: string): boolean => isTextToWriteIn(hostPath) || viewerOf(hostPath) === 'csv'
/** Whether people write in it with another program, and may forget that this one only shows it. */
export const isFileWrittenElsewhere = (hostPath: string): boolean => /^(?:docx|iwork|pptx|xlsx)$/.test(viewerOf(hostPath) ?? '')
const viewerOf = (hostPath: string) => kindOfFile(getFileType({ filename: nameOf(hostPath) })).viewer

/**
 * Lets the person write in a text or a table that is about to open, at its start or where they have `clicked`. What they press until then
 * goes there too. Does nothing for other files.
 */
export function writeOnceOpen(hostPath: string, clicked?: Caret['clicked']): void {
  if (!isFileToWriteIn(hostPath)) return
  ignoreHeldKey()
  const pressed = waitingCarets.get(hostPath)?.pressed ?? []
  const waiting = new AbortController()
  const { signal } = waiting
  let isTaken = false
  const caret: Caret = {
    clicked,
    pressed,
    onTaken() {
      isTaken = true
      // From now on this ends by itself. Letters that were typed on meanwhile would otherwise overtake the ones before.
      clearTimeout(late)
      if (!caret.over) return pressNext()
      pressRest()
      caret.over.focus()
    },
  }
  // Editors learn of a letter after it was added, so the next key has to wait for that, also if it is pressed only now.
  const pressNext = () =>
    void setTimeout(() => {
      if (!pressed.length) return waiting.abort()
      pressAgain(pressed)
      return pressNext()
    })
  /** The person goes on elsewhere, and what they have pressed until now belongs here. */
  const pressRest = () => {
    while (isTaken && pressed.length) pressAgain(pressed)
    waiting.abort()
  }
  const keep = (event: KeyboardEvent) => {
    const isKept = isForText(event)
    if (isKept && (isTaken || pressed.length || event.key !== 'Enter')) pressed.push(event)
    return isKept
  }
  signal.addEventListener('abort', passUntilFocused(keep))
  waitingCarets.set(hostPath, caret)
  const giveUp = () => {
    waiting.abort()
    if (waitingCarets.get(hostPath) === caret) waitingCarets.delete(hostPath)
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
      else if (pressed.length) pressRest()
      else giveUp()
    },
    { capture: true, signal },
  )
  addEventListener(
    'keydown',
    (event) => {
      if (!isTaken && waitingCarets.get(hostPath) !== caret) return waiting.abort()
      const { defaultPrevented, isTrusted, key, target } = event
      // A letter that somebody else has captured comes by itself, and a key that is pressed again must arrive.
      if (defaultPrevented || !isTrusted || MODIFIER.test(key) || (isTypingTarget(target) && !isTaken)) return undefined
      // The person has gone on to a button meanwhile.
      if (!pressed.length && PRESSES.test(key) && target instanceof Element && target.closest('button')) return giveUp()
      if (!keep(event)) return isTaken ? pressRest() : undefined
      event.preventDefault()
      return event.stopImmediatePropagation()
    },
    { capture: true, signal },
  )
}

const isForText = ({ altKey, ctrlKey, key, metaKey }: KeyboardEvent) =>
  !altKey && (key in MOVES || (ctrlKey || metaKey ? key === 'a' : key.length === 1 || EDITS.test(key)))

/** Presses the next key where the caret is now, with the events that editors expect. The letters of a word need none, and are added at once. */
function pressAgain(pressed: KeyboardEvent[]): void {
  // The first letter opens the field of a cell.
  const isCell = document.activeElement?.role === 'grid'
  const end = pressed.findIndex(({ ctrlKey, key, metaKey }) => isCell || ctrlKey || metaKey || !/^[\p{L}\p{N}]$/u.test(key))
  const word = pressed.splice(0, end < 0 ? pressed.length : end)
  if (word.length) return void document.execCommand('insertText', false, word.map(({ key }) => key).join(''))
  const [{ code, ctrlKey, key, keyCode, metaKey, shiftKey }] = pressed.splice(0, 1)
  const press = (type: string, charCode = 0) => {
    const event = { bubbles: true, cancelable: true, charCode, code, ctrlKey, key, keyCode, metaKey, shiftKey }
    return document.activeElement?.dispatchEvent(new KeyboardEvent(type, event)) ?? false
  }
  const isFar = ctrlKey || metaKey
  if (!press('keydown')) return
  const [direction, near, far] = MOVES[key] ?? []
  // Most editors leave these keys to the browser.
  if (direction) getSelection()?.modify(shiftKey ? 'extend' : 'move', direction, isFar ? far : near)
  else if (key.length === 1 && !isFar && press('keypress', key.charCodeAt(0))) document.execCommand('insertText', false, key)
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

/** Registers how an open text or table takes the keyboard, where the caret or the selected cell is in it. */
export const registerText = (text: Element, write: () => void): void => void texts.set(text, write)

/** Gives the keyboard back to an open text in which the person was writing. Returns false if there is none in this element. */
export function writeOnInText(text: HTMLElement): boolean {
  const write = isShown(text) ? texts.get(text) : undefined
  write?.()
  return write !== undefined
}

/** Gives the caret to a text that was already open in a part of the screen when the person opened it. Returns false if it wasn't. */
export function writeInOpen(part: Element, hostPath: string): boolean {
  const write =
    waitingCarets.has(hostPath) &&
    Array.from(part.querySelectorAll('[contenteditable=true], [role=grid]'))
      .filter(isShown)
      .map((text) => texts.get(text))
      .find(Boolean)
  if (!write) return false
  const caret = takeCaret(hostPath)
  write()
  caret?.onTaken()
  return true
}
