import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { KEYS_KEPT_MS } from '../../page/guest-news.ts'
import { focusMoved, keepKeys, settleKeys } from '../../page/lent-keys.ts'
import type { OwnWindow } from '../app-window.ts'
import { isActing } from './lent-focus.ts'
import { handOver, noteTyping, pressAgain, runInFrames, runInWindow, SETTLED_WITHIN_MS, tellWatch, typingIn } from './person-keys.ts'

/** An app that takes longer to answer a chord gets the keys after it where they are pressed. */
const CHORD_WITHIN_MS = 1000

/** The person pressed a chord, and their next keys are kept until the app has answered it. */
export function noteChord(window: OwnWindow) {
  noteTyping(window)
  const typing = typingIn(window)
  clearTimeout(typing.keeping)
  typing.keeping = setTimeout(endKeeping, KEYS_KEPT_MS, window).unref()
}
function endKeeping(window: OwnWindow) {
  const typing = typingIn(window)
  clearTimeout(typing.keeping)
  typing.keeping = undefined
  handOver(window)
}

/** Brings what the person types after a chord, in the window's own page or a guest, to what the app brings up by it. */
export async function passChord(window: OwnWindow, answer: () => Promise<void>): Promise<void> {
  const typing = typingIn(window)
  typing.chords++
  noteChord(window)
  // By waiting for the same, chords are answered in the order in which they were pressed.
  await keepAll(window)
  // Whoever answers tells of what fails.
  await settledWithin(answer(), CHORD_WITHIN_MS)
  // The chord may have closed the window.
  const moved = await runInWindow(window, focusMoved, undefined).catch(() => ({}))
  // Of several, the last one gives the keys out.
  if (typing.chords === 1) await collect(window, moved)
  if (--typing.chords === 0) endKeeping(window)
}

/** Where the app itself acts, it looks after the person's keys. */
const guestsOf = (window: OwnWindow) => Array.from(typingIn(window).guests).filter((one) => !isActing(one, window))

/** Any of the guests may get the focus by the chord, and the person's keys before those that are on their way here. */
function keepAll(window: OwnWindow): Promise<unknown> {
  for (const one of guestsOf(window)) void runInFrames(one, 'tesselwickGuest.keep()')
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
  const settle = (isAgain: boolean) => runInWindow(window, settleKeys, undefined, strays.splice(0), isAgain).catch(() => []) // It closed.
  let left = await settle(false)
  // What is pressed while the window's page gets them waits there.
  while (to === undefined && left.length > 0) {
    await pressAgain(window, left)
    left = await settle(true)
  }
  strays.push(...left)
  await ask(to)
}
