import { setTimeout as wait } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { focusNothing } from '../../page/focus-nothing.ts'
import type { OwnKey } from '../../page/guest-news.ts'
import { focusTaken, keepKeys, lenderOf, returnFocus, settleKeys, takeFocus } from '../../page/lent-keys.ts'
import { OWN_WORLD, type OwnWindow } from '../app-window.ts'
import type { HeldGuest } from './held-guest.ts'
import {
  handOver,
  lastTypedIn,
  noteTyping,
  PAGE_AWAITED_MS,
  pressAgain,
  runInWindow,
  SETTLED_WITHIN_MS,
  sendOwnKeys,
  typingIn,
} from './person-keys.ts'

/** After a pause this long, the person is unlikely to press the next key at once. */
const TYPING_PAUSE_MS = 300
/** If the person types without a pause, the app borrows the focus right after one of their keys. */
const PAUSE_AWAITED_MS = 1000
const AFTER_KEY_MS = 10
const LONGEST_WAIT_MS = 3000
const TAB = 9
/** How often keys are passed on that the person pressed while the last ones were. */
const MOST_ROUNDS = 20
/** How long a page may still receive keys that were pressed before it gave the focus back. */
const COMMAND_TAIL_MS = 500

/**
 * What the focus is borrowed for. The page keeps it from the first act to the last one, for example from a key's press to its release. A
 * mouse press takes the focus by itself.
 */
export type Act = 'first' | 'next' | 'last' | 'only' | 'press'

type Loan = { to: HeldGuest; held: number; isBorrowed: boolean; isOver: boolean; end: () => void; returned: Promise<void> }
/** The keyboard of one window. If the app typed in two guests at once, all keys would go to the one that got the focus later. */
type Desk = { turn: Promise<unknown>; loan?: Loan }
const desks = new WeakMap<OwnWindow, Desk>()
function deskOf(window: OwnWindow): Desk {
  const desk = desks.get(window) ?? { turn: Promise.resolve() }
  desks.set(window, desk)
  return desk
}

/** Whether the page has the focus only for the app's own acts. */
export function isBorrowing(one: HeldGuest, window: OwnWindow): boolean {
  const { loan } = deskOf(window)
  return loan?.to === one && loan.isBorrowed
}
/** Whether the app is pressing keys in the page, and looks after the person's keys. */
export const isActing = (one: HeldGuest, window: OwnWindow): boolean => deskOf(window).loan?.to === one || watches.has(one)

/** Gives the guest the window's focus for an act, at a moment when the person isn't typing, and then gives it back. */
export function withFocus<Value>(one: HeldGuest, window: OwnWindow, act: Act, keys: OwnKey[], work: () => Promise<Value>): Promise<Value> {
  const desk = deskOf(window)
  const { loan } = desk
  if (loan?.to !== one || loan.isOver) return act === 'next' ? work() : lend(one, window, act, keys, work)
  if (act === 'first') loan.held += 1
  const done = keys.length ? sendOwnKeys(one, keys, loan.isBorrowed).then(work) : work()
  if (act !== 'last') return done
  // The next command may take the page elsewhere, and the person's keys in it would be lost.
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
    desk.turn = done.catch(() => {}) // The caller gets the error from `done`.
    return done
  }
  const setLoan = (loan: Loan | undefined) => {
    desk.loan = loan
    typingIn(window).isLent = loan !== undefined
  }
  const isForTab = keys.some(({ key, keyCode }) => key === 'Tab' || keyCode === TAB)
  const borrow = async () => {
    await pauseInTyping(window)
    const [isForeign] = await Promise.all([runInWindow(window, keepKeys, one, false), watchKeys(one, keys)])
    // If the person is in this very page, nothing is borrowed.
    if (!isForeign) await endWatch(one, [])
    else if (act !== 'press') await runInWindow(window, takeFocus, one, isForTab)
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
    setLoan(loan)
    let isTaken = false
    // By then, the page may still be busy with the press.
    if (isForeign && act === 'press') runInWindow(window, focusTaken, one).then(loan.end, loan.end)
    const taken = work()
    const settled = taken.then(
      () => void (isTaken = true),
      () => void (isTaken = true), // The caller gets the error from `taken`.
    )
    const told = act === 'only' || act === 'press' ? taken.finally(() => returned.promise) : taken
    told.then(answer.resolve, answer.reject)
    if (act === 'first') taken.catch(loan.end)
    else void settled.then(loan.end)
    const takeBack = async () => {
      loan.isOver = true
      setLoan(loan)
      try {
        if (!isForeign) await sendOwnKeys(one)
        else if ((await giveBack(one, window, { isForTab, isHandled: isTaken })) && act === 'press') isTaken = true
      } finally {
        setLoan(undefined)
        handOver(window)
      }
    }
    await withinTimeout(over.promise, PAGE_AWAITED_MS)
    const taking = takeBack()
    // A busy page handles a press later, and takes the focus only then.
    const whole = taking.then(() => (isTaken || !isForeign ? undefined : settled.then(() => inTurn(takeBack))))
    whole.finally(() => endWatchLater(one)).then(returned.resolve, returned.resolve) // If the window has closed, there is nothing to return.
    await taking
  }
  inTurn(borrow).catch(answer.reject)
  return answer.promise
}

async function pauseInTyping(window: OwnWindow) {
  const start = Date.now()
  while (Date.now() - lastTypedIn(window) < TYPING_PAUSE_MS && Date.now() - start < LONGEST_WAIT_MS) {
    if (Date.now() - start > PAUSE_AWAITED_MS && Date.now() - lastTypedIn(window) < AFTER_KEY_MS) return
    await wait(2)
  }
}

type Pressed = { isForTab: boolean; isHandled: boolean }

/** Gives the focus back, and passes on the person's keys to whatever had it. Returns whether the page had it. */
async function giveBack(one: HeldGuest, window: OwnWindow, pressed: Pressed): Promise<boolean> {
  const from = await runInWindow(window, lenderOf, one)
  const theirs = Array.from(typingIn(window).guests).find(({ id }) => id !== undefined && id === from)
  if (!theirs || theirs === one) return returnKeys(one, window, pressed)
  // The person writes in another guest. Their next key would overtake those that are still on their way there, so it waits with them.
  await sendOwnKeys(theirs, [], true)
  try {
    const wasThere = await returnKeys(one, window, pressed)
    const { strays } = typingIn(window)
    for (let round = 0; strays.length && round < MOST_ROUNDS; round++) {
      const keys = strays.splice(0)
      const announced = keys.map(({ isDown, key, keyCode }) => ({ isDown, key, keyCode, isTheirs: true }))
      await sendOwnKeys(theirs, announced, true)
      await pressAgain(window, keys)
    }
    return wasThere
  } finally {
    await sendOwnKeys(theirs)
  }
}

async function returnKeys(one: HeldGuest, window: OwnWindow, { isForTab, isHandled }: Pressed): Promise<boolean> {
  const wasThere = await runInWindow(window, returnFocus, one, isForTab, isHandled, focusNothing)
  const typing = typingIn(window)
  // When this answers, the page has reported all keys of the person that it received.
  await sendOwnKeys(one, [], true, wasThere ? SETTLED_WITHIN_MS : 0)
  const left = await runInWindow(window, settleKeys, one, typing.strays.splice(0))
  if (left.length) noteTyping(window)
  typing.strays.unshift(...left)
  return wasThere
}

/** The pages whose keys are watched, because the app acts there and the person doesn't. */
const watches = new WeakMap<HeldGuest, { stop: () => void; end?: NodeJS.Timeout }>()

function watchKeys(one: HeldGuest, keys: OwnKey[]) {
  const watch = watches.get(one) ?? { stop: watchNewDocuments(one) }
  clearTimeout(watch.end)
  watches.set(one, watch)
  return sendOwnKeys(one, keys, true)
}

function endWatchLater(one: HeldGuest) {
  const watch = watches.get(one)
  clearTimeout(watch?.end)
  if (watch) watch.end = setTimeout(() => void endWatch(one), COMMAND_TAIL_MS).unref()
}

/** From now on, keys that the page receives are meant for it. */
export async function endWatch(one: HeldGuest, keys?: OwnKey[]) {
  const watch = watches.get(one)
  if (!watch) return
  clearTimeout(watch.end)
  watches.delete(one)
  watch.stop()
  await sendOwnKeys(one, keys)
}

/** A click may open another document at once, which then receives the person's next key. */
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
