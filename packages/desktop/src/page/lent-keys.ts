import type { StrayKey } from './guest-news.ts'

/** A guest's element while the app acts in its page. */
type LentGuest = HTMLElement & {
  /** Who had the focus before. */
  lender?: Element | null
  hold?: (event: KeyboardEvent) => void
  held?: StrayKey[]
  /** The focus is back, and the person's next keys wait for those that the guest's page may still have. */
  isSettling?: boolean
  /** It has the focus now, or will not take it any more. */
  taken?: () => void
}

// Each is handed over as text: it may use nothing from outside itself.

/** Until the browser sends the person's keys to the guest, they still come to the window, where no field has the focus by then. */
export function lendKeys(guest: LentGuest | null, takesFocus: boolean, isSettling = false): void {
  if (!guest) return
  guest.lender = document.activeElement
  guest.held = []
  guest.isSettling = isSettling
  guest.hold ??= (event) => {
    if (!event.isTrusted || (document.activeElement !== guest && !guest.isSettling)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const { type, key, code, keyCode, location, repeat: isRepeat } = event
    const modifiers = (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0)
    const at = performance.timeOrigin + event.timeStamp
    guest.held?.push({ at, isDown: type === 'keydown', key, code, keyCode, location, isRepeat, modifiers })
  }
  addEventListener('keydown', guest.hold, true)
  addEventListener('keyup', guest.hold, true)
  // The window may keep its own focus from a guest that the person doesn't see.
  if (takesFocus) (Object.getPrototypeOf(guest) as HTMLElement).focus.call(guest, { preventScroll: true })
}

/** Until a press has brought the focus to the guest, or is over without. */
export async function focusTaken(guest: LentGuest | null): Promise<void> {
  if (!guest) return
  const taken = new Promise<void>((resolve) => void (guest.taken = resolve))
  const look = () => document.activeElement === guest && guest.taken?.()
  addEventListener('blur', look)
  await taken
  removeEventListener('blur', look)
}

/** What the app brings up for a chord may take the focus a moment later than the chord is answered. Others leave it where it is. */
export async function focusMoved(guest: LentGuest | null): Promise<void> {
  const isUnderWay = () => document.activeElement === guest || document.activeElement === document.body
  for (const end = performance.now() + 150; isUnderWay() && performance.now() < end;) await new Promise((next) => setTimeout(next, 5))
}

/** Unless the person has moved on meanwhile. */
export function returnFocus(guest: LentGuest | null, focusNothing: () => void): boolean {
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
export function settleKeys(guest: LentGuest | null, strays: StrayKey[]): StrayKey[] {
  const keys = [...(guest?.held ?? []), ...strays].toSorted((one, other) => one.at - other.at)
  guest?.taken?.()
  if (guest?.hold) {
    removeEventListener('keydown', guest.hold, true)
    removeEventListener('keyup', guest.hold, true)
    guest.held = []
    guest.isSettling = false
  }
  const pressed = keys.filter(({ isDown }) => isDown)
  const isText = pressed.every(({ key, modifiers }) => Array.from(key).length === 1 && (modifiers & ~8) === 0)
  const text = pressed.map(({ key }) => key).join('')
  // With the focus in a guest, the text would still go to the window's last field.
  const isHere = !document.activeElement?.matches('[data-guest]')
  return isHere && text && isText && document.execCommand('insertText', false, text) ? [] : keys
}
