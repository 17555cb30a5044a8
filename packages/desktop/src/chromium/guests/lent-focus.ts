import { setTimeout as wait } from 'node:timers/promises'
import { focusNothing } from '../../page/focus-nothing.ts'
import type { OwnKey, StrayKey } from '../../page/guest-news.ts'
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

/** What the focus is borrowed for. It stays with the page from the first act to the last one, such as a key's way down and up. */
export type Act = 'first' | 'next' | 'last' | 'only'

type Loan = { to: HeldGuest; held: number; isBorrowed: boolean; isOver: boolean; end: () => void; returned: Promise<void> }
/** The keyboard of one window. Keys for two guests at once would all go to the one that got the focus later. */
type Desk = { turn: Promise<unknown>; loan?: Loan; strays: StrayKey[]; typedAt: number }
const desks = new WeakMap<OwnWindow, Desk>()
function deskOf(window: OwnWindow): Desk {
  const desk = desks.get(window) ?? { turn: Promise.resolve(), strays: [], typedAt: 0 }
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
  if (!desk.loan) handOver(window)
}
function handOver(window: OwnWindow) {
  for (const { isDown, key, code, keyCode, modifiers, location, isRepeat } of deskOf(window).strays.splice(0)) {
    const isPlain = !(modifiers & ~SHIFT) && isDown
    const text = !isPlain ? undefined : key === 'Enter' ? '\r' : Array.from(key).length === 1 ? key : undefined
    const type = !isDown ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
    const press = { type, key, code, windowsVirtualKeyCode: keyCode, modifiers, location, autoRepeat: isRepeat, text } as const
    window.session.tell('Input.dispatchKeyEvent', press)
  }
}
const SHIFT = 8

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
  let isForeign = false
  let isOver = false
  const returned = Promise.withResolvers<void>()
  const borrow = async () => {
    await pauseInTyping(window)
    const isElsewhere = runExpression(window.session, `document.activeElement !== ${elementOf(one.id ?? '')}`)
    isForeign = (await Promise.all([isElsewhere, tellWatch(one, keys, true)]))[0] === true
    // Where the person is in this very page, nothing is borrowed.
    if (!isForeign) await tellWatch(one, [])
    const stopWatching = isForeign ? watchNewDocuments(one) : undefined
    if (isForeign) await runExpression(window.session, takeFocus(one.id ?? ''))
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
    const taken = work()
    // A press takes the focus once the page gets to it.
    const takeLate = () => void (isOver && isForeign && inTurn(() => giveBack(one, window).then(() => handOver(window))).catch(() => {})) // The window closed.
    taken.then(takeLate, takeLate)
    const told = act === 'only' ? taken.finally(() => returned.promise) : taken
    told.then(answer.resolve, answer.reject)
    if (act === 'first') taken.catch(loan.end)
    else taken.then(loan.end, loan.end)
    try {
      await Promise.race([over.promise, wait(LENT_AT_MOST_MS)])
    } finally {
      loan.isOver = isOver = true
      if (isForeign) await giveBack(one, window)
      desk.loan = undefined
      handOver(window)
      await tellWatch(one).finally(returned.resolve)
      stopWatching?.()
    }
  }
  const inTurn = (next: () => Promise<void>) => {
    const done = desk.turn.then(next)
    desk.turn = done.catch(() => {}) // Told to whoever asked.
    return done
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

/** Until the browser sends the person's keys to the guest, they still come to the window, where no field has the focus by then. */
const takeFocus = (id: string) => `(() => {
  const guest = ${elementOf(id)}
  if (!guest) return
  guest.lender = document.activeElement
  guest.held = []
  guest.hold = (event) => {
    if (!event.isTrusted || document.activeElement !== guest) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const { type, key, code, keyCode, location, repeat: isRepeat, altKey, ctrlKey, metaKey, shiftKey } = event
    const modifiers = altKey * 1 + ctrlKey * 2 + metaKey * 4 + shiftKey * 8
    guest.held.push({ isDown: type === 'keydown', key, code, keyCode, location, isRepeat, modifiers })
  }
  for (const type of ['keydown', 'keyup']) addEventListener(type, guest.hold, true)
  guest.focus({ preventScroll: true })
})()`

/**
 * Unless the person has moved on meanwhile. What they typed is there before their next key can come; what is more than letters is answered,
 * to be pressed again.
 */
async function giveBack(one: HeldGuest, window: OwnWindow) {
  const desk = deskOf(window)
  const strays = desk.strays.splice(0)
  const expression = `(() => {
    const guest = ${elementOf(one.id ?? '')}
    const keys = [...(guest?.held ?? []), ...${JSON.stringify(strays)}]
    if (!guest?.lender) return keys
    for (const type of ['keydown', 'keyup']) removeEventListener(type, guest.hold, true)
    guest.held = []
    if (document.activeElement !== guest) return keys
    if (guest.lender === document.body) (${focusNothing.toString()})()
    else guest.lender.focus({ preventScroll: true })
    const pressed = keys.filter(({ isDown }) => isDown)
    const isText = pressed.every(({ key, modifiers }) => Array.from(key).length === 1 && !(modifiers & ~${SHIFT}))
    const text = pressed.map(({ key }) => key).join('')
    return text && isText && document.execCommand('insertText', false, text) ? [] : keys
  })()`
  const left = (await runExpression(window.session, expression)) as StrayKey[]
  if (left.length) desk.typedAt = Date.now()
  desk.strays.unshift(...left)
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
async function tellWatch(one: HeldGuest, keys?: OwnKey[], isBorrowed = false) {
  const expression = `tesselwickGuest.lend(${JSON.stringify(keys)}, ${isBorrowed})`
  const tell = ({ session, worlds }: GuestPart) =>
    Promise.all(Array.from(worlds.keys(), (contextId) => session.send('Runtime.evaluate', { expression, contextId }).catch(() => {}))) // It is gone.
  const [page, ...others] = Array.from(one.parts.values(), tell)
  await Promise.race([page, wait(LENT_AT_MOST_MS)])
  // Dozens of other sites' frames, each in its own process, would hold up every key.
  if (others.length) await Promise.race([Promise.all(others), wait(FRAMES_AWAITED_MS)])
}
