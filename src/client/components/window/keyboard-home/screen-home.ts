import { focusQuietly } from './focus-quietly.ts'

// Where the keyboard goes when nobody put it anywhere: to the home of the screen on show, most often the box for words.

const HOME = '[data-keyboard-home]'
const SCREEN = '[data-app-tab-active]'
/** Surfaces that give themselves the keyboard, and give it back. */
const LAYER = '[role=dialog], [role=alertdialog], [role=menu]'
const FOCUSABLE = 'button, input, textarea, select, a[href], [tabindex], [contenteditable]:not([contenteditable=false])'
/** How many frames a screen has to draw its home. */
const DRAW_WAIT_FRAMES = 60

const homes = new WeakMap<Element, () => void>()

/** For a home that takes the keyboard in a way of its own. Answers how to take it back. */
export function registerKeyboardHome(home: Element, focus: () => void): () => void {
  homes.set(home, focus)
  return () => void homes.delete(home)
}

export const isShown = (element: Element): boolean =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')

/** What has the keyboard; nothing while that is the page as a whole. */
export const keyboardHolder = (): Element | undefined =>
  document.activeElement === document.body ? undefined : (document.activeElement ?? undefined)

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

/** Puts the keyboard into the screen on show once that has drawn. `leaving` is for a move to another screen. */
export function focusScreenHome({ leaving }: { leaving: boolean }): void {
  const before = keyboardHolder()
  const tryIn = (framesLeft: number) =>
    requestAnimationFrame(() => {
      const holder = keyboardHolder()
      const isOfOldScreen = leaving && holder !== undefined && holder === before && isInScreen(holder)
      if (holder && !isOfOldScreen && (isInScreen(holder) || holder.closest(LAYER))) return
      // The person has taken it somewhere else meanwhile.
      if (holder && holder !== before && isShown(holder)) return
      const home = isOfOldScreen ? undefined : Array.from(document.querySelectorAll(SCREEN)).map(homeIn).find(Boolean)
      if (!focusHome(home) && framesLeft > 1) tryIn(framesLeft - 1)
    })
  tryIn(DRAW_WAIT_FRAMES)
}

/** Puts the keyboard into the reply box beside an element, also in a chat that stands outside every tab. */
export function focusReplyBox(element: Element): void {
  const column = element.closest('[data-composer-column]')
  if (!column || !focusHome(homeIn(column))) focusScreenHome({ leaving: false })
}
