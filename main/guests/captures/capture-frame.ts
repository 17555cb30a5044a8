import { setTimeout as wait } from 'node:timers/promises'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'

const RETRY_MS = 100
/** Wait this long before forcing a frame. A page that nobody sees, as in a minimized window, doesn't draw by itself. */
const DRAWN_BY_ITSELF_MS = 400

export class EmptyFrameError extends Error {
  override name = 'EmptyFrameError'
  constructor() {
    super('The page drew an empty frame')
  }
}
/** No picture came in time. `cause` is the error of the last attempt. */
export class FrameNotDrawnError extends Error {
  override name = 'FrameNotDrawnError'
  constructor(withinMs: number, options?: ErrorOptions) {
    super(`The page drew nothing within ${withinMs / 1000}s`, options)
  }
}

type Drawn = { window: Pick<AppWindow, 'whileDrawing'> }

const lastOfPage = new WeakMap<Drawn, Promise<unknown>>()

/**
 * Takes a picture, retrying until one comes. Requests for the same page take turns, because the browser moves and scales the page for each:
 * of two at once, one would show the other's view.
 */
export function captureFrame(
  capture: () => Promise<Uint8Array>,
  { deadlineMs, guest }: { deadlineMs: number; guest: Drawn },
): Promise<Uint8Array> {
  const before = lastOfPage.get(guest)
  const take = () => captureInTurn(capture, deadlineMs, guest.window)
  const picture = before ? before.then(take) : take()
  lastOfPage.set(
    guest,
    picture.catch(() => {}),
  )
  return picture
}

/** Retries on failure, since a new page has nothing to show yet. If no frame comes by itself, the window is forced to draw. */
async function captureInTurn(
  capture: () => Promise<Uint8Array>,
  deadlineMs: number,
  window: Pick<AppWindow, 'whileDrawing'>,
): Promise<Uint8Array> {
  const deadline = Date.now() + deadlineMs
  let isGivenUp = false
  let last: unknown
  const notDrawn = () => {
    isGivenUp = true
    return new FrameNotDrawnError(deadlineMs, { cause: last })
  }
  async function ask(): Promise<Uint8Array> {
    for (;;) {
      try {
        const picture = await capture()
        if (!picture.length) throw new EmptyFrameError()
        return picture
      } catch (error) {
        if (error instanceof EmptyFrameError) throw error
        last = error
      }
      if (isGivenUp || Date.now() + RETRY_MS >= deadline) throw notDrawn()
      await wait(RETRY_MS)
    }
  }
  const asked = ask()
  asked.catch(() => {}) // Errors are handled below.
  const early = await withinTimeout(
    asked.then(() => true),
    DRAWN_BY_ITSELF_MS,
  )
  const inTime = () => withinTimeout(asked, Math.max(0, deadline - Date.now()), notDrawn)
  return early ? asked : window.whileDrawing(inTime)
}
