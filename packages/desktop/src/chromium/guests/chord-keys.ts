import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { KEYS_KEPT_MS } from '../../page/guest-news.ts'
import { focusMoved, keepKeys, settleKeys } from '../../page/lent-keys.ts'
import type { OwnWindow } from '../app-window.ts'
import { isActing } from './lent-focus.ts'
import { handOver, noteTyping, pressAgain, runInFrames, runInWindow, SETTLED_WITHIN_MS, sendOwnKeys, typingIn } from './person-keys.ts'

/** If the app takes longer to answer a chord, the keys typed after it go to where they were pressed. */
const CHORD_WITHIN_MS = 1000

/** The person has pressed a chord. Their next keys are kept until the app has answered it. */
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

/** Passes what the person types after a chord, in the window's own page or a guest, to what the app opens in answer to the chord. */
export async function passChord(window: OwnWindow, answer: () => Promise<void>): Promise<void> {
  const typing = typingIn(window)
  typing.chords++
  noteChord(window)
  // All chords wait for the same promise, so they are answered in the order in which they were pressed.
  await keepAll(window)
  // The caller reports errors of the answer.
  await settledWithin(answer(), CHORD_WITHIN_MS)
  // The chord may have closed the window.
  const moved = await runInWindow(window, focusMoved, undefined).catch(() => ({}))
  // With several chords in progress, only the last one releases the keys.
  if (typing.chords === 1) await collect(window, moved)
  if (--typing.chords === 0) endKeeping(window)
}

/** Where the app itself is typing, `lent-focus.ts` looks after the person's keys. */
const guestsOf = (window: OwnWindow) => Array.from(typingIn(window).guests).filter((one) => !isActing(one, window))

/** Any of the guests may get the focus by the chord, and with it keys that the person types before the kept ones arrive. */
function keepAll(window: OwnWindow): Promise<unknown> {
  for (const one of guestsOf(window)) void runInFrames(one, 'tesselwickGuest.keep()')
  // A chord can also arrive from a window that is closing.
  return runInWindow(window, keepKeys, undefined, true).catch(() => {})
}

/** Asks the page that has the focus now last, so that nothing that the person types later can overtake the keys that were kept. */
async function collect(window: OwnWindow, { from, to }: { from?: string; to?: string }) {
  const { strays } = typingIn(window)
  const ask = async (id: string | undefined) => {
    const one = guestsOf(window).find((each) => each.id === id)
    if (one) await sendOwnKeys(one, undefined, false, SETTLED_WITHIN_MS)
  }
  for (const one of guestsOf(window)) if (one.id !== from && one.id !== to) void sendOwnKeys(one)
  if (from !== to) await ask(from)
  const settle = (isAgain: boolean) => runInWindow(window, settleKeys, undefined, strays.splice(0), isAgain).catch(() => []) // The window has closed.
  let left = await settle(false)
  // Keys that the person presses while the window's page receives these wait there.
  while (to === undefined && left.length > 0) {
    await pressAgain(window, left)
    left = await settle(true)
  }
  strays.push(...left)
  await ask(to)
}
