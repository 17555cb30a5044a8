import type { StrayKey } from './guest-news.ts'

/**
 * An element that keeps the person's keys: a guest's while the app acts in its page or answers a chord, or the root of the window's own
 * page.
 */
type Keeper = HTMLElement & {
  /** The element that had the focus before. */
  lender?: Element | null
  /** The caret in an editor that had the focus. It is lost when Tab leads the focus on through the window. */
  caret?: [Node, number, Node, number] | undefined
  /** Ends following where the person writes. */
  following?: AbortController
  hold?: (event: KeyboardEvent) => void
  held?: StrayKey[]
  /** Kept keys that the app is pressing again. Other keys pressed meanwhile come after them. */
  due?: StrayKey[] | undefined
  /** The last of these keys that has arrived. */
  again?: KeyboardEvent
  /** All keys wait: for those that the guest's page may still have, or for the answer to a chord. */
  isSettling?: boolean
  since?: number
  /** Called once the element has the focus, or isn't going to take it any more. */
  taken?: () => void
}

// Each of these functions is sent to the page as text, so it may use nothing from outside itself.

/**
 * Keeps the person's keys. When a guest gets the focus, the browser still sends keys to the window for a moment, where no field has the
 * focus by then. After a chord, all keys are kept. Returns whether another element has the focus now; if none has, a guest needs none of
 * this.
 */
export function keepKeys(keeper: Keeper | null, isAfterChord: boolean): boolean {
  const isElsewhere = document.activeElement !== keeper
  if (!keeper || (!isElsewhere && !isAfterChord)) return isElsewhere
  keeper.lender = document.activeElement
  keeper.held ??= []
  keeper.isSettling = isAfterChord
  keeper.due = undefined
  keeper.since = performance.now()
  keeper.hold ??= (event) => {
    // The app may have answered the chord already. Stop keeping keys that nobody has asked for in time.
    if (!event.isTrusted || event.defaultPrevented || performance.now() - (keeper.since ?? 0) > 3000) return
    // The text from an input method reaches the field anyway.
    if (event.keyCode === 229) return
    if (document.activeElement !== keeper && !keeper.isSettling) return
    const [next] = keeper.due ?? []
    if (next?.code === event.code && next.key === event.key && next.isDown === (event.type === 'keydown')) {
      keeper.due?.shift()
      keeper.again = event
      return
    }
    event.preventDefault()
    event.stopImmediatePropagation()
    const { type, key, code, keyCode, location, repeat: isRepeat } = event
    const modifiers = (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0)
    const at = performance.timeOrigin + event.timeStamp
    keeper.held?.push({ at, isDown: type === 'keydown', key, code, keyCode, location, isRepeat, modifiers })
  }
  addEventListener('keydown', keeper.hold, true)
  addEventListener('keyup', keeper.hold, true)
  return isElsewhere
}

/** Whether letters are waiting for the answer to a chord. The next chord then waits with them, since it may move the focus. */
export function hasLettersWaiting({ again, due, held = [], isSettling, since = 0 }: Keeper, event: KeyboardEvent): boolean {
  if (!isSettling || performance.now() - since > 3000) return false
  // The chord may itself be one of the keys that are pressed again.
  if (again === event) return false
  const [next] = due ?? []
  if (next) return !next.isDown || next.code !== event.code || next.key !== event.key
  return held.some(({ isDown, key }) => isDown && !/^(?:Alt|AltGraph|Control|Meta|Shift)$/.test(key))
}

/** If the app presses Tab, that may lead out of the guest, and no key of the person's may go there. */
export function takeFocus(guest: Keeper | null, isForTab: boolean): void {
  if (!guest) return
  guest.isSettling = isForTab
  const note = () => {
    guest.lender = document.activeElement
    const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {}
    const isInEditor = guest.lender instanceof HTMLElement && guest.lender.isContentEditable && anchorNode && focusNode
    guest.caret = isInEditor ? [anchorNode, anchorOffset, focusNode, focusOffset] : undefined
  }
  note()
  guest.following?.abort()
  if (isForTab) {
    // A busy page handles Tab later, and the person writes on until it leads the focus away.
    guest.following = new AbortController()
    const follow = (event: Event) => {
      if (!event.isTrusted || (event instanceof KeyboardEvent && event.key === 'Tab')) return
      const hasClicked = event.type === 'pointerup' && document.activeElement !== guest
      if (hasClicked || document.activeElement === guest.lender) note()
    }
    for (const type of ['input', 'keyup', 'pointerup']) addEventListener(type, follow, { capture: true, signal: guest.following.signal })
  }
  // The guest's own `focus` may be overridden, to keep the focus from a guest that the person doesn't see.
  ;(Object.getPrototypeOf(guest) as HTMLElement).focus.call(guest, { preventScroll: true })
}

/** Waits until a press has brought the focus to the guest, or is over without doing so. */
export async function focusTaken(guest: Keeper | null): Promise<void> {
  if (!guest) return
  if (document.activeElement !== guest) guest.lender = document.activeElement
  const taken = new Promise<void>((resolve) => void (guest.taken = resolve))
  const look = () => document.activeElement === guest && guest.taken?.()
  addEventListener('blur', look)
  await taken
  removeEventListener('blur', look)
}

/**
 * Waits for the focus to move after a chord. What the app opens may take it a moment after the chord is answered, once the window has drawn
 * it. Other chords leave the focus where it is.
 */
export async function focusMoved(keeper: Keeper | null): Promise<{ from?: string; to?: string }> {
  const idOf = (element?: Element | null) => (element instanceof HTMLElement ? element.dataset.guest : undefined)
  const isUnderWay = () => document.activeElement === keeper?.lender || document.activeElement === document.body
  const end = performance.now() + 1000
  for (let looks = 0; looks < 30 && isUnderWay() && performance.now() < end; looks++) await new Promise((next) => setTimeout(next, 5))
  return { from: idOf(keeper?.lender), to: idOf(document.activeElement) }
}

/** The id of the guest to which the focus goes back. */
export function lenderOf(keeper: Keeper | null): string | undefined {
  return keeper?.lender instanceof HTMLElement ? keeper.lender.dataset.guest : undefined
}

/**
 * Returns the focus to the element that had it, unless the person has moved on. `isHandled` is false while the page may still handle what
 * was pressed.
 */
export function returnFocus(guest: Keeper | null, isForTab: boolean, isHandled: boolean, focusNothing: () => void): boolean {
  if (isHandled) guest?.following?.abort()
  if (!guest?.hold || (document.activeElement !== guest && !isForTab)) return false
  guest.isSettling = true
  addEventListener('keydown', guest.hold, true)
  addEventListener('keyup', guest.hold, true)
  if (guest.lender instanceof HTMLElement && guest.lender !== document.body && guest.lender !== guest)
    guest.lender.focus({ preventScroll: true })
  if (isForTab && guest.caret?.[0].isConnected && guest.caret[2].isConnected) getSelection()?.setBaseAndExtent(...guest.caret)
  // The element that had the focus may be hidden by now.
  if (document.activeElement !== guest.lender) focusNothing()
  return true
}

/**
 * Types what the person typed meanwhile, here and in the guest's page, before their next key can arrive. If that was more than letters,
 * returns the keys, to be pressed again.
 */
export function settleKeys(keeper: Keeper | null, strays: StrayKey[], isAgain = false): StrayKey[] {
  // These keys included another chord, and the rest wait for its answer.
  if (isAgain && !keeper?.due) return []
  const keys = [...(keeper?.held ?? []), ...strays].toSorted((one, other) => one.at - other.at)
  keeper?.taken?.()
  if (keeper?.hold) {
    // The window's page keeps its listener. If it were added again later, the page's own scripts would get each key first.
    if (keeper !== document.documentElement) {
      removeEventListener('keydown', keeper.hold, true)
      removeEventListener('keyup', keeper.hold, true)
    }
    keeper.held = []
    keeper.due = undefined
    keeper.isSettling = false
  }
  const pressed = keys.filter(({ isDown }) => isDown)
  const isText = pressed.every(({ key, modifiers }) => Array.from(key).length === 1 && (modifiers & ~8) === 0)
  const text = pressed.map(({ key }) => key).join('')
  // While a guest has the focus, the text would still go to the window's last field.
  const isHere = !document.activeElement?.matches('[data-guest]')
  if (isHere && text && isText && document.execCommand('insertText', false, text)) return []
  if (isHere && keeper === document.documentElement && keys.length > 0) {
    keeper.due = [...keys]
    keeper.isSettling = true
    keeper.since = performance.now()
  }
  return keys
}
