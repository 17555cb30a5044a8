import { setTimeout as wait } from 'node:timers/promises'
import { focusNothing } from '../../page/focus-nothing.ts'
import { KEYS_KEPT_MS, type OwnKey, type StrayKey } from '../../page/guest-news.ts'
import { focusMoved, focusTaken, lendKeys, returnFocus, settleKeys } from '../../page/lent-keys.ts'
import { OWN_WORLD, runExpression, type OwnWindow } from '../app-window.ts'
import { elementOf } from './guest-elements.ts'
import type { GuestPart, HeldGuest } from './held-guest.ts'

/** A pause in which the person will hardly press the next key. */
const TYPING_PAUSE_MS = 300
/** Whoever types on and on is passed right after one of their keys. */
const PAUSE_AWAITED_MS = 1000
const AFTER_KEY_MS = 10
const LONGEST_WAIT_MS = 3000
/** A page that is busy for longer takes the rest later, and a key that is held goes on without the focus. */
const LENT_AT_MOST_MS = 500
const FRAMES_AWAITED_MS = 30
/** Whoever typed while a busy page had the focus waits for their letters this long, rather than have them in the wrong order. */
const SETTLED_WITHIN_MS = 1500
/** How long a page may still get keys that were pressed before the focus went back. */
const COMMAND_TAIL_MS = 500
/** An app that takes longer to answer a chord gets the keys after it where they are pressed. */
const CHORD_WITHIN_MS = 1000

/**
 * What the focus is borrowed for. It stays with the page from the first act to the last one, such as a key's way down and up. A press takes
 * it by itself.
 */
export type Act = 'first' | 'next' | 'last' | 'only' | 'press'

type Loan = { to: HeldGuest; held: number; isBorrowed: boolean; isOver: boolean; end: () => void; returned: Promise<void> }
/** The keyboard of one window. Keys for two guests at once would all go to the one that got the focus later. */
type Desk = {
  turn: Promise<unknown>
  loan?: Loan
  strays: StrayKey[]
  typedAt: number
  /** Until when the person's keys wait for the app to answer their chord. */
  keptUntil: number
}
const desks = new WeakMap<OwnWindow, Desk>()
function deskOf(window: OwnWindow): Desk {
  const desk = desks.get(window) ?? { turn: Promise.resolve(), strays: [], typedAt: 0, keptUntil: 0 }
  desks.set(window, desk)
  return desk
}

/** Whether the page has the focus for the app's own acts alone. */
export function isBorrowing(one: HeldGuest, window: OwnWindow): boolean {
  const { loan } = deskOf(window)
  return loan?.to === one && loan.isBorrowed
}

/** The person types in one of the window's guests, of which its own page hears nothing. */
export const noteTyping = (window: OwnWindow) => void (deskOf(window).typedAt = Date.now())

/** The person's keys that came to a page while it had the focus go where they were meant to. */
export function takeStray(window: OwnWindow, key: StrayKey) {
  const desk = deskOf(window)
  desk.typedAt = Date.now()
  desk.strays.push(key)
  handOver(window)
}
function handOver(window: OwnWindow) {
  const { keptUntil, loan, strays } = deskOf(window)
  if (loan || Date.now() < keptUntil) return
  for (const { isDown, key, code, keyCode, modifiers, location, isRepeat } of strays.splice(0)) {
    const isPlain = !(modifiers & ~SHIFT) && isDown
    const text = !isPlain ? undefined : key === 'Enter' ? '\r' : Array.from(key).length === 1 ? key : undefined
    const type = !isDown ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
    const commands = isDown && modifiers === META ? MAC_COMMANDS[key] : undefined
    const press = { type, key, code, windowsVirtualKeyCode: keyCode, modifiers, location, autoRepeat: isRepeat, text, commands } as const
    window.session.tell('Input.dispatchKeyEvent', press)
  }
}
const META = 4
const SHIFT = 8
/** On macOS, the system and not the page knows what these keys do. */
const MAC_COMMANDS: Record<string, string[]> = { a: ['selectAll'], c: ['copy'], v: ['paste'], x: ['cut'], z: ['undo'] }

/** The person pressed a chord in one of the window's guests, whose script keeps their next keys until the app has answered it. */
export function noteChord(window: OwnWindow) {
  const now = Date.now()
  Object.assign(deskOf(window), { typedAt: now, keptUntil: now + KEYS_KEPT_MS })
}
/** How many chords the app is answering for each guest, and when the window keeps the keys after them. */
const answering = new WeakMap<HeldGuest, { chords: number; keeping: Promise<unknown> }>()
export async function passChord(one: HeldGuest, window: OwnWindow, answer: () => Promise<void>): Promise<void> {
  const desk = deskOf(window)
  // The app may have pressed it itself, and looks after the person's keys.
  if (desk.loan?.to === one || watches.has(one)) return answer()
  // A window that is just closing has its chords too.
  const now = answering.get(one) ?? { chords: 0, keeping: runInWindow(window, lendKeys, one, false, true).catch(() => {}) }
  answering.set(one, now)
  now.chords++
  noteChord(window)
  try {
    // By waiting for the same, chords are answered in the order in which they were pressed.
    await now.keeping
    await Promise.race([answer(), wait(CHORD_WITHIN_MS)])
    await runInWindow(window, focusMoved, one)
    if (now.chords === 1) await settle(one, window)
  } catch {
    // The chord closed the window.
  }
  if (--now.chords) return
  answering.delete(one)
  desk.keptUntil = 0
  handOver(window)
}

/** Lets the guest have the window's focus for an act, at a moment in which the person does not type, and then gives it back. */
export function withFocus<Value>(one: HeldGuest, window: OwnWindow, act: Act, keys: OwnKey[], work: () => Promise<Value>): Promise<Value> {
  const desk = deskOf(window)
  const { loan } = desk
  if (loan?.to !== one || loan.isOver) return act === 'next' ? work() : lend(one, window, act, keys, work)
  if (act === 'first') loan.held += 1
  const done = keys.length ? tellWatch(one, keys, loan.isBorrowed).then(work) : work()
  if (act !== 'last') return done
  // Whatever comes next may lead the page elsewhere, and the person's keys in it would be lost.
  return done.finally(() => {
    if (--loan.held > 0) return undefined
    loan.end()
    return loan.returned
  })
}

function lend<Value>(one: HeldGuest, window: OwnWindow, act: Act, keys: OwnKey[], work: () => Promise<Value>): Promise<Value> {
  const desk = deskOf(window)
  const answer = Promise.withResolvers<Value>()
  const returned = Promise.withResolvers<void>()
  const inTurn = (next: () => Promise<void>) => {
    const done = desk.turn.then(next)
    desk.turn = done.catch(() => {}) // Told to whoever asked.
    return done
  }
  const borrow = async () => {
    await pauseInTyping(window)
    const isElsewhere = runExpression(window.session, `document.activeElement !== ${elementOf(one.id ?? '')}`)
    const isForeign = (await Promise.all([isElsewhere, watchKeys(one, keys)]))[0] === true
    if (isForeign) await runInWindow(window, lendKeys, one, act !== 'press')
    // Where the person is in this very page, nothing is borrowed.
    else await endWatch(one, [])
    const over = Promise.withResolvers<void>()
    const loan: Loan = {
      to: one,
      held: 1,
      isBorrowed: isForeign,
      isOver: false,
      end() {
        loan.isOver = true
        over.resolve()
      },
      returned: returned.promise,
    }
    desk.loan = loan
    let isTaken = false
    // A press is still at work in the page by then, which may be busy with it.
    if (isForeign && act === 'press') runInWindow(window, focusTaken, one).then(loan.end, loan.end)
    const taken = work()
    const settled = taken.then(
      () => void (isTaken = true),
      () => void (isTaken = true), // Told to whoever asked.
    )
    const told = act === 'only' || act === 'press' ? taken.finally(() => returned.promise) : taken
    told.then(answer.resolve, answer.reject)
    if (act === 'first') taken.catch(loan.end)
    else void settled.then(loan.end)
    const takeBack = async () => {
      loan.isOver = true
      desk.loan = loan
      try {
        if (!isForeign) await tellWatch(one)
        else if ((await giveBack(one, window)) && act === 'press') isTaken = true
      } finally {
        desk.loan = undefined
        handOver(window)
      }
    }
    await Promise.race([over.promise, wait(LENT_AT_MOST_MS)])
    const taking = takeBack()
    // A page that is busy gets to a press later, and takes the focus then.
    const whole = taking.then(() => (isTaken || !isForeign ? undefined : settled.then(() => inTurn(takeBack))))
    whole.finally(() => endWatchLater(one)).then(returned.resolve, returned.resolve) // The window closed.
    await taking
  }
  inTurn(borrow).catch(answer.reject)
  return answer.promise
}

async function pauseInTyping(window: OwnWindow) {
  const typedAt = () => Math.max(window.lastTyped(), deskOf(window).typedAt)
  const start = Date.now()
  while (Date.now() - typedAt() < TYPING_PAUSE_MS && Date.now() - start < LONGEST_WAIT_MS) {
    if (Date.now() - start > PAUSE_AWAITED_MS && Date.now() - typedAt() < AFTER_KEY_MS) return
    await wait(2)
  }
}

/** Runs one of the functions that the window's page has for a guest's element. */
const runInWindow = <Given extends unknown[], Value>(
  window: OwnWindow,
  work: (guest: null, ...given: Given) => Value,
  one: HeldGuest,
  ...given: Given
) => {
  const texts = given.map((each) => (typeof each === 'function' ? each.toString() : JSON.stringify(each)))
  return runExpression(window.session, `(${work.toString()})(${[elementOf(one.id ?? ''), ...texts].join()})`) as Promise<Value>
}

/** Answers whether the page had it. */
async function giveBack(one: HeldGuest, window: OwnWindow): Promise<boolean> {
  const wasThere = await runInWindow(window, returnFocus, one, focusNothing)
  await settle(one, window, [], wasThere ? SETTLED_WITHIN_MS : 0)
  return wasThere
}
/** Brings the keys that the page and the window have kept to whoever has the focus. */
async function settle(one: HeldGuest, window: OwnWindow, keys?: OwnKey[], withinMs = SETTLED_WITHIN_MS) {
  const desk = deskOf(window)
  // By its answer, the page has told of the person's keys that it got.
  await tellWatch(one, keys, keys !== undefined, withinMs)
  const left = await runInWindow(window, settleKeys, one, desk.strays.splice(0))
  if (left.length) desk.typedAt = Date.now()
  desk.strays.unshift(...left)
}

/** The pages whose keys are watched, since the app acts there and the person does not. */
const watches = new WeakMap<HeldGuest, { stop: () => void; end?: NodeJS.Timeout }>()

function watchKeys(one: HeldGuest, keys: OwnKey[]) {
  const watch = watches.get(one) ?? { stop: watchNewDocuments(one) }
  clearTimeout(watch.end)
  watches.set(one, watch)
  return tellWatch(one, keys, true)
}

function endWatchLater(one: HeldGuest) {
  const watch = watches.get(one)
  clearTimeout(watch?.end)
  if (watch) watch.end = setTimeout(() => void endWatch(one), COMMAND_TAIL_MS).unref()
}

/** From now on, the page's keys are meant for it. */
export async function endWatch(one: HeldGuest, keys?: OwnKey[]) {
  const watch = watches.get(one)
  if (!watch) return
  clearTimeout(watch.end)
  watches.delete(one)
  watch.stop()
  await tellWatch(one, keys)
}

/** A click may lead to another document at once, and the person's next key there. */
function watchNewDocuments(one: HeldGuest): () => void {
  const hear: Parameters<typeof one.hearers.add>[0] = (method, params, frame = one.targetId) => {
    if (method !== 'Runtime.executionContextCreated') return
    const { context } = params as { context: { id: number; name: string } }
    if (context.name !== OWN_WORLD) return
    one.parts.get(frame)?.session.tell('Runtime.evaluate', { expression: 'tesselwickGuest.lend([], true)', contextId: context.id })
  }
  one.hearers.add(hear)
  return () => void one.hearers.delete(hear)
}

/** Which keys are ours, told to our script in each of the page's frames; nothing once they all may be the person's again. */
async function tellWatch(one: HeldGuest, keys?: OwnKey[], isBorrowed = false, withinMs = LENT_AT_MOST_MS) {
  const expression = `tesselwickGuest.lend(${JSON.stringify(keys)}, ${isBorrowed})`
  const tell = ({ session, worlds }: GuestPart) =>
    Promise.all(Array.from(worlds.keys(), (contextId) => session.send('Runtime.evaluate', { expression, contextId }).catch(() => {}))) // It is gone.
  const [page, ...others] = Array.from(one.parts.values(), tell)
  await Promise.race([page, wait(withinMs)])
  // Dozens of other sites' frames, each in its own process, would hold up every key.
  if (others.length) await Promise.race([Promise.all(others), wait(FRAMES_AWAITED_MS)])
}
