import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { OwnKey, StrayKey } from '../../page/guest-news.ts'
import { runExpression, type OwnWindow } from '../app-window.ts'
import { guestElementExpression } from './guest-elements.ts'
import type { GuestPart, HeldGuest } from './held-guest.ts'

/** The longest time to wait for a busy page. */
export const PAGE_AWAITED_MS = 500
const FRAMES_AWAITED_MS = 30
/** If the person typed while a busy page had the focus, their letters wait this long, so that they don't arrive in the wrong order. */
export const SETTLED_WITHIN_MS = 1500

/** What the person types in one window and its guests. */
type Typing = {
  /** Keys that arrived in a page for which they weren't meant. */
  strays: StrayKey[]
  typedAt: number
  /** How many chords the app is answering. */
  chords: number
  /** The timer that releases the kept keys if no answer to the chord arrives. */
  keeping?: NodeJS.Timeout
  /** The app has borrowed the focus. */
  isLent: boolean
  guests: Set<HeldGuest>
}
const typings = new WeakMap<OwnWindow, Typing>()
export function typingIn(window: OwnWindow): Typing {
  const typing = typings.get(window) ?? { strays: [], typedAt: 0, chords: 0, isLent: false, guests: new Set() }
  typings.set(window, typing)
  return typing
}

/** The person types in one of the window's guests. The window's own page doesn't receive these keys. */
export const noteTyping = (window: OwnWindow) => void (typingIn(window).typedAt = Date.now())
export const lastTypedIn = (window: OwnWindow) => Math.max(window.lastTyped(), typingIn(window).typedAt)

/** Takes a key of the person that arrived in the wrong page. It goes to whatever has the focus, once the person has it back. */
export function takeStray(window: OwnWindow, key: StrayKey) {
  noteTyping(window)
  typingIn(window).strays.push(key)
  handOver(window)
}
export function handOver(window: OwnWindow) {
  const { keeping, isLent, strays } = typingIn(window)
  if (isLent || keeping) return
  void pressAgain(window, strays.splice(0))
}
/** Settles once the page has received the keys. */
export async function pressAgain(window: OwnWindow, strays: StrayKey[]): Promise<void> {
  const keys = strays.toSorted((one, other) => one.at - other.at)
  const sent: Promise<unknown>[] = []
  for (const { isDown, key, code, keyCode, modifiers, location, isRepeat } of keys) {
    const isPlain = !(modifiers & ~LETTER_MODIFIERS) && isDown
    const text = !isPlain ? undefined : key === 'Enter' ? '\r' : Array.from(key).length === 1 ? key : undefined
    const type = !isDown ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
    const commands = isDown && modifiers === META ? MAC_COMMANDS[key] : undefined
    const press = { type, key, code, windowsVirtualKeyCode: keyCode, modifiers, location, autoRepeat: isRepeat, text, commands } as const
    sent.push(window.session.send('Input.dispatchKeyEvent', press).catch(() => {})) // The window has closed.
  }
  await Promise.all(sent)
}
const ALT = 1
const META = 4
const SHIFT = 8
/** On macOS, Option types letters too. */
const LETTER_MODIFIERS = process.platform === 'darwin' ? ALT | SHIFT : SHIFT
/** On macOS, the system and not the page knows the editing commands of these keys. */
const MAC_COMMANDS: Record<string, string[]> = { a: ['selectAll'], c: ['copy'], v: ['paste'], x: ['cut'], z: ['undo'] }

/** Runs one of the functions in the window's page that keep the person's keys. They belong to a guest's element or the page itself. */
export const runInWindow = <Given extends unknown[], Value>(
  window: OwnWindow,
  work: (keeper: null, ...given: Given) => Value,
  one: HeldGuest | undefined,
  ...given: Given
) => {
  const texts = given.map((each) => (typeof each === 'function' ? each.toString() : JSON.stringify(each)))
  const keeper = one ? guestElementExpression(one.id ?? '') : 'document.documentElement'
  return runExpression(window.session, `(${work.toString()})(${[keeper, ...texts].join()})`) as Promise<Value>
}

/** Tells the page which keys are the app's own. Without `keys`, all of them may be the person's again. */
export const sendOwnKeys = (one: HeldGuest, keys?: OwnKey[], isBorrowed = false, withinMs?: number) =>
  runInFrames(one, `tesselwickGuest.lend(${JSON.stringify(keys)}, ${isBorrowed})`, withinMs)

/** Runs an expression with our script in each of the page's frames. */
export async function runInFrames(one: HeldGuest, expression: string, withinMs = PAGE_AWAITED_MS) {
  const tell = ({ session, worlds }: GuestPart) =>
    Promise.all(Array.from(worlds.keys(), (contextId) => session.send('Runtime.evaluate', { expression, contextId }).catch(() => {}))) // The page has closed.
  const [page, ...others] = Array.from(one.parts.values(), tell)
  await withinTimeout(page, withinMs)
  // Dozens of frames from other sites, each in its own process, would delay every key.
  if (others.length) await withinTimeout(Promise.all(others), FRAMES_AWAITED_MS)
}
