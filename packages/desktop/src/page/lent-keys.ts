import type { StrayKey } from './guest-news.ts'

/** What keeps the person's keys: a guest's element while the app acts in its page or answers a chord of it, or the window's own page. */
type Keeper = HTMLElement & {
  /** Who had the focus before. */
  lender?: Element | null
  hold?: (event: KeyboardEvent) => void
  held?: StrayKey[]
  /** Kept keys that the app is pressing again. Whatever else is pressed meanwhile comes after them. */
  due?: StrayKey[] | undefined
  /** The last of them that came. */
  again?: KeyboardEvent
  /** All keys wait: for those that the guest's page may still have, or for the answer to a chord. */
  isSettling?: boolean
  since?: number
  /** It has the focus now, or will not take it any more. */
  taken?: () => void
}

// Each is handed over as text: it may use nothing from outside itself.

/**
 * Until the browser sends the person's keys to a guest that has got the focus, they still come to the window, where no field has it by then.
 * After a chord all of them are kept. Answers whether anything else has the focus now; where nothing has, a guest needs none of this.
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
    // The app may have answered it already. Keys that nobody asks for any more are kept no longer.
    if (!event.isTrusted || event.defaultPrevented || performance.now() - (keeper.since ?? 0) > 3000) return
    // What an input method makes of its keys comes to the field anyway.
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

/** Letters wait for the answer to a chord: the next chord waits with them, as it may lead elsewhere. */
export function hasLettersWaiting({ again, due, held = [], isSettling, since = 0 }: Keeper, event: KeyboardEvent): boolean {
  if (!isSettling || performance.now() - since > 3000) return false
  // It may itself be one of those that are pressed again.
  if (again === event) return false
  const [next] = due ?? []
  if (next) return !next.isDown || next.code !== event.code || next.key !== event.key
  return held.some(({ isDown, key }) => isDown && !/^(?:Alt|AltGraph|Control|Meta|Shift)$/.test(key))
}

export function takeFocus(guest: Keeper | null): void {
  if (!guest) return
  guest.lender = document.activeElement
  // The window may keep its own focus from a guest that the person doesn't see.
  ;(Object.getPrototypeOf(guest) as HTMLElement).focus.call(guest, { preventScroll: true })
}

/** Until a press has brought the focus to the guest, or is over without. */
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
 * What the app brings up for a chord may take the focus a moment later than the chord is answered, and once the window has drawn it. Others
 * leave it where it is.
 */
export async function focusMoved(keeper: Keeper | null): Promise<{ from?: string; to?: string }> {
  const idOf = (element?: Element | null) => (element instanceof HTMLElement ? element.dataset.guest : undefined)
  const isUnderWay = () => document.activeElement === keeper?.lender || document.activeElement === document.body
  const end = performance.now() + 1000
  for (let looks = 0; looks < 30 && isUnderWay() && performance.now() < end; looks++) await new Promise((next) => setTimeout(next, 5))
  return { from: idOf(keeper?.lender), to: idOf(document.activeElement) }
}

/** Unless the person has moved on meanwhile. */
export function returnFocus(guest: Keeper | null, focusNothing: () => void): boolean {
  if (!guest?.hold || document.activeElement !== guest) return false
  guest.isSettling = true
  addEventListener('keydown', guest.hold, true)
  addEventListener('keyup', guest.hold, true)
  if (guest.lender instanceof HTMLElement && guest.lender !== document.body && guest.lender !== guest)
    guest.lender.focus({ preventScroll: true })
  // Who had it may be out of sight by now.
  if (document.activeElement === guest) focusNothing()
  return true
}

/**
 * Types what the person typed meanwhile, here and in the guest's page, before their next key can come. Where it was more than letters,
 * it is answered, to be pressed again.
 */
export function settleKeys(keeper: Keeper | null, strays: StrayKey[], isAgain = false): StrayKey[] {
  // Another chord was among them, whose answer the others wait for.
  if (isAgain && !keeper?.due) return []
  const keys = [...(keeper?.held ?? []), ...strays].toSorted((one, other) => one.at - other.at)
  keeper?.taken?.()
  if (keeper?.hold) {
    // The window's page goes on listening: later, its own scripts would hear each key first.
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
  // With the focus in a guest, the text would still go to the window's last field.
  const isHere = !document.activeElement?.matches('[data-guest]')
  if (isHere && text && isText && document.execCommand('insertText', false, text)) return []
  if (isHere && keeper === document.documentElement && keys.length > 0) {
    keeper.due = [...keys]
    keeper.isSettling = true
    keeper.since = performance.now()
  }
  return keys
}
