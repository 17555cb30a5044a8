import { isTypingTarget } from '../../../lib/is-typing-target.ts'
import { focusOnceLayersClose } from './focus-once-layers-close.ts'
import { focusQuietly } from './focus-quietly.ts'
import { holdTyping } from './hold-typing.ts'
import { isPersonWriting, isShown, keyboardHolder } from './person-writes.ts'

// Where the keyboard goes when nobody put it anywhere: to the home of the screen on show, most often the box for words.

const HOME = '[data-keyboard-home]'
const SCREEN = '[data-app-tab-active]'
/** Stays a screen's own while another one is up. */
const TAB = '[data-tab-screen]'
/** Surfaces that give themselves the keyboard, and give it back. */
const LAYER = '[role=dialog], [role=alertdialog], [role=menu]'
/** Keeps the keyboard until it has faded, and then gives it to its opener. */
const CLOSING_LAYER = `:is(${LAYER})[data-closed]`
const FOCUSABLE = 'button, input, textarea, select, a[href], [tabindex], [contenteditable]:not([contenteditable=false])'
/** How many frames a screen has to draw its home. */
const DRAW_WAIT_FRAMES = 60
/** As long as these take on a busy computer. */
const LETTERS_WAIT_MS = 3000

const homes = new WeakMap<Element, () => void>()

/** For a home that takes the keyboard in a way of its own. Answers how to take it back. */
export function registerKeyboardHome(home: Element, focus: () => void): () => void {
  homes.set(home, focus)
  return () => void homes.delete(home)
}

const isInScreen = (element: Element) => element.closest(SCREEN) !== null && isShown(element)
const homeIn = (root: ParentNode) => Array.from(root.querySelectorAll(HOME)).find(isShown)

function focusHome(home: Element | undefined): boolean {
  const focus = home && homes.get(home)
  if (focus) {
    focus()
    return true
  }
  const target = home?.matches(FOCUSABLE) ? home : home?.querySelector(`:is(${FOCUSABLE}):not(:disabled)`)
  if (!(target instanceof HTMLElement)) return false
  focusQuietly(target)
  return true
}

/** A field that the person writes in, and where its caret stands. */
export type Left = { field: HTMLElement; caret?: readonly [Node, number, Node, number] }
/** The field in which each tab was left. */
const leftIn = new WeakMap<Element, Left>()

/** The field that has the keyboard. */
export function fieldNow(): Left | undefined {
  const field = document.activeElement
  if (!(field instanceof HTMLElement) || !isTypingTarget(field)) return undefined
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
  const isOwn = field.isContentEditable && anchorNode && focusNode && field.contains(anchorNode) && field.contains(focusNode)
  return { field, ...(isOwn && { caret: [anchorNode, anchorOffset!, focusNode, focusOffset!] }) }
}

/** Remembers where the person writes in each tab, until `signal` aborts. */
export function rememberFields(signal: AbortSignal): void {
  const remember = () => {
    const tab = document.activeElement?.closest(TAB)
    if (!tab) return
    const left = fieldNow()
    if (left) leftIn.set(tab, left)
    else leftIn.delete(tab)
  }
  addEventListener('focusin', remember, { signal })
  document.addEventListener('selectionchange', remember, { signal })
  addEventListener(
    'focusout',
    ({ relatedTarget, target }) => {
      // Let go of, and neither gone with its tab nor with the whole window.
      const isLeft = !relatedTarget && target instanceof Element && isShown(target) && document.activeElement !== target
      const tab = isLeft && target.closest(TAB)
      if (tab) leftIn.delete(tab)
    },
    { signal },
  )
}

/** Puts the caret back where it was. False when its field is out of sight. */
export function focusLeftField(left: Left | undefined): boolean {
  if (!left || !isInScreen(left.field)) return false
  const { caret, field } = left
  focusQuietly(field)
  if (caret && field.contains(caret[0]) && field.contains(caret[2])) getSelection()?.setBaseAndExtent(...caret)
  return true
}

type Leaving = {
  /** The person went to another screen, or out of what has the keyboard. Otherwise it is only taken from what is gone. */
  leaving: boolean
  /** What held the element that is gone, the innermost first: the nearest home gets the keyboard. */
  around?: readonly Element[]
}

/**
 * Puts the keyboard into the screen on show once that has drawn, with the letters that were typed meanwhile. Whoever writes in a field
 * by then keeps it.
 */
export function focusScreenHome({ around = [], leaving }: Leaving): void {
  const before = keyboardHolder()
  const hasHome = Array.from(document.querySelectorAll(SCREEN)).some(homeIn)
  const letGoOfLetters =
    leaving && !hasHome && !isPersonWriting() ? holdTyping({ isFor: isTypingTarget, withinMs: LETTERS_WAIT_MS }) : undefined
  const tryIn = (framesLeft: number) =>
    requestAnimationFrame(() => {
      const holder = keyboardHolder()
      if (leaving && holder?.closest(CLOSING_LAYER))
        return void focusOnceLayersClose({ focus: () => focusScreenHome({ around, leaving }), holds: () => false })
      const isOfOldScreen = leaving && holder !== undefined && holder === before && isInScreen(holder)
      if (holder && !isOfOldScreen && (isInScreen(holder) || holder.closest(LAYER))) return
      if (holder && isShown(holder) && (!leaving || holder !== before || isPersonWriting())) return
      const screens = isOfOldScreen ? [] : Array.from(document.querySelectorAll(SCREEN))
      if (leaving && screens.some((screen) => focusLeftField(leftIn.get(screen)))) return
      const near = around.filter(isInScreen).map((element) => (element.matches(HOME) ? element : homeIn(element)))
      if (focusHome([...near, ...screens.map(homeIn)].find(Boolean))) return
      if (framesLeft > 1) tryIn(framesLeft - 1)
      else letGoOfLetters?.()
    })
  tryIn(DRAW_WAIT_FRAMES)
}

/**
 * Puts the keyboard into what the person has just opened beside a chat: words for it would otherwise go into the message. `part` is the
 * pane, or its row of tabs.
 */
export function focusPaneHome(part: Element | null): void {
  const pane = part?.parentElement
  if (!pane) return
  const focus = () => focusHomeIn(pane)
  // A menu gives the keyboard back to the message as it goes.
  if (keyboardHolder()?.closest('[role=menu]')) focusOnceLayersClose({ focus, holds: () => false })
  else if (pane.closest(SCREEN)) focusScreenHome({ around: [pane], leaving: true })
  // In a small window, once it is drawn.
  else requestAnimationFrame(focus)
}

/** Puts the keyboard into the reply box beside an element, also in a chat that stands outside every tab. */
export function focusReplyBox(element: Element): void {
  const column = element.closest('[data-composer-column]')
  if (!column || !focusHome(homeIn(column))) focusScreenHome({ leaving: false })
}

/** Puts the keyboard into the first home on show within an element, for a key that leads there. False when there is none. */
export const focusHomeIn = (root: ParentNode): boolean => focusHome(homeIn(root))
