import { setTimeout as wait } from 'node:timers/promises'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'

const RETRY_MS = 100
/** A page that nobody sees, in a minimised window say, draws nothing by itself. */
const DRAWN_BY_ITSELF_MS = 400

export class EmptyFrameError extends Error {
  override name = 'EmptyFrameError'
  constructor() {
    super('The page drew an empty frame')
  }
}
/** Nothing came in time; `cause` is what the last try failed with. */
export class FrameNotDrawnError extends Error {
  override name = 'FrameNotDrawnError'
  constructor(withinMs: number, options?: ErrorOptions) {
    super(`The page drew nothing within ${withinMs / 1000}s`, options)
  }
}

type Drawn = { window: Pick<AppWindow, 'whileDrawing'> }

const lastOfPage = new WeakMap<Drawn, Promise<unknown>>()

/**
 * Asks for a picture until one comes, after those of the same page that were asked for before. For each, the browser moves and scales what
 * the page draws: of two at once, one would show what the other was to.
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

/**
 * What fails is tried again: a page that has only just come up has nothing to show yet. The window is made to draw where nothing comes by
 * itself.
 */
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
  asked.catch(() => {}) // Told below.
  const early = await withinTimeout(
    asked.then(() => true),
    DRAWN_BY_ITSELF_MS,
  )
  const inTime = () => withinTimeout(asked, Math.max(0, deadline - Date.now()), notDrawn)
  return early ? asked : window.whileDrawing(inTime)
}
