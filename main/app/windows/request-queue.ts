import type { ShowRequest } from '../../../src/shared/window-requests.ts'

/**
 * Holds requests from outside until a window can take them. Its page may still be loading, or something may be drawn over it, which
 * `isHeld` tells.
 */
export function createAppWindowAsks({ deliver, isHeld }: { deliver: (ask: ShowRequest) => void; isHeld: () => boolean }) {
  const waiting: ShowRequest[] = []
  /** Whether a page is ready for requests. */
  let isTaking = false

  const release = () => {
    if (isTaking && !isHeld()) for (const ask of waiting.splice(0)) deliver(ask)
  }
  return {
    /** In order. */
    waiting: waiting as readonly ShowRequest[],
    ask(ask: ShowRequest): void {
      if (isTaking && !isHeld()) deliver(ask)
      else waiting.push(ask)
    },
    /** Call this when the hold has ended. */
    release,
    /** Returns everything that waited for a page that is now ready. Each request is returned only once. */
    take(): ShowRequest[] {
      isTaking = true
      return isHeld() ? [] : waiting.splice(0)
    },
    /** Call this when the intended page is gone and another one that is ready should get its requests. */
    takeOver(): void {
      isTaking = true
      release()
    },
    /** Call this when the page closes or reloads. */
    stopTaking(): void {
      isTaking = false
    },
  }
}
