import type { WindowAsk } from '../../../src/shared/window-asks.ts'

/**
 * Keeps what was asked from outside for a window that cannot take it yet: its page still loads, or something is drawn over it.
 * `isHeld` says the latter.
 */
export function createAppWindowAsks({ deliver, isHeld }: { deliver: (ask: WindowAsk) => void; isHeld: () => boolean }) {
  const waiting: WindowAsk[] = []
  /** A page is up and listens. */
  let isTaking = false

  const release = () => {
    if (isTaking && !isHeld()) for (const ask of waiting.splice(0)) deliver(ask)
  }
  return {
    /** In order. */
    waiting: waiting as readonly WindowAsk[],
    ask(ask: WindowAsk): void {
      if (isTaking && !isHeld()) deliver(ask)
      else waiting.push(ask)
    },
    /** The hold has ended. */
    release,
    /** What a page that has come up is to put up: everything that waited, once. */
    take(): WindowAsk[] {
      isTaking = true
      return isHeld() ? [] : waiting.splice(0)
    },
    /** The page that the asks were meant for has gone, and another one that listens gets them. */
    takeOver(): void {
      isTaking = true
      release()
    },
    /** The page closed or loads anew. */
    stopTaking(): void {
      isTaking = false
    },
  }
}
