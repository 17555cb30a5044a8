import { setTimeout as wait } from 'node:timers/promises'
import { KEYS_KEPT_MS } from '../../page/guest-news.ts'
import { focusMoved, keepKeys, settleKeys } from '../../page/lent-keys.ts'
import type { OwnWindow } from '../app-window.ts'
import { isActing } from './lent-focus.ts'
import { handOver, runInWindow, SETTLED_WITHIN_MS, tellWatch, typingIn } from './person-keys.ts'

/** An app that takes longer to answer a chord gets the keys after it where they are pressed. */
const CHORD_WITHIN_MS = 1000

/** The person pressed a chord, and their next keys are kept until the app has answered it. */
export function noteChord(window: OwnWindow) {
  const now = Date.now()
  Object.assign(typingIn(window), { typedAt: now, keptUntil: now + KEYS_KEPT_MS })
}

/** How many chords the app is answering for each window, and when that keeps the keys after them. */
const answering = new WeakMap<OwnWindow, { chords: number; keeping: Promise<unknown> }>()

/** Brings what the person types after a chord, in the window's own page or a guest, to what the app brings up by it. */
export async function passChord(window: OwnWindow, answer: () => Promise<void>): Promise<void> {
  const now = answering.get(window) ?? { chords: 0, keeping: keepAll(window) }
  answering.set(window, now)
  now.chords++
  noteChord(window)
  try {
    // By waiting for the same, chords are answered in the order in which they were pressed.
    await now.keeping
    await Promise.race([answer(), wait(CHORD_WITHIN_MS)])
    const moved = await runInWindow(window, focusMoved, undefined)
    if (now.chords === 1) await collect(window, moved)
  } catch {
    // The chord closed the window.
  }
  if (--now.chords) return
  answering.delete(window)
  typingIn(window).keptUntil = 0
  handOver(window)
}

/** Where the app itself acts, it looks after the person's keys. */
const guestsOf = (window: OwnWindow) => Array.from(typingIn(window).guests).filter((one) => !isActing(one, window))

/** Any of the guests may get the focus by the chord, and the person's keys before those that are on their way here. */
function keepAll(window: OwnWindow): Promise<unknown> {
  for (const one of guestsOf(window)) void tellWatch(one, [], true)
  // A window that is just closing has its chords too.
  return runInWindow(window, keepKeys, undefined, true).catch(() => {})
}

/** Whoever has the focus now is asked last: nothing that is pressed after that can come before what was kept. */
async function collect(window: OwnWindow, { from, to }: { from?: string; to?: string }) {
  const { strays } = typingIn(window)
  const ask = async (id: string | undefined) => {
    const one = guestsOf(window).find((each) => each.id === id)
    if (one) await tellWatch(one, undefined, false, SETTLED_WITHIN_MS)
  }
  for (const one of guestsOf(window)) if (one.id !== from && one.id !== to) void tellWatch(one)
  if (from !== to) await ask(from)
  strays.push(...(await runInWindow(window, settleKeys, undefined, strays.splice(0))))
  await ask(to)
}
