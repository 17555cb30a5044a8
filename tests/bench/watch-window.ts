// What a person would notice about a window's performance, measured inside the window.
import type { Page } from 'playwright-core'

const FRAME_MS = 1000 / 60

export type WindowWork = {
  /** How many frames of a 60 Hz display were drawn, in percent. */
  framesKept: number
  /** How long the page's main thread was busy, in percent. */
  mainThread: number
  /** The longest time between two frames, in milliseconds. */
  longestFrame: number
}

type Watched = { frames: number[]; isWatched: boolean }

/** Measures a window's performance during some work. */
export async function workOf(window: Page, work: () => Promise<unknown>): Promise<WindowWork> {
  const session = await window.context().newCDPSession(window)
  await session.send('Performance.enable')
  const read = async () =>
    Object.fromEntries((await session.send('Performance.getMetrics')).metrics.map(({ name, value }) => [name, value]))
  const watched = await window.evaluateHandle(() => {
    const state: Watched = { frames: [], isWatched: true }
    const note = (at: number) => state.frames.push(at) && state.isWatched && requestAnimationFrame(note)
    requestAnimationFrame(note)
    return state
  })
  const before = await read()
  await work()
  const after = await read()
  const frames = await watched.evaluate((state) => Object.assign(state, { isWatched: false }).frames)
  await session.detach()
  const gaps = frames.slice(1).map((at, index) => at - frames[index])
  return {
    framesKept: Math.min(100, (100 * gaps.length * FRAME_MS) / gaps.reduce((sum, gap) => sum + gap, 0)),
    mainThread: (100 * (after.TaskDuration - before.TaskDuration)) / (after.Timestamp - before.Timestamp),
    longestFrame: Math.max(...gaps),
  }
}

/** How long a plain element takes to show that a key was pressed. Nothing in a window can be faster. */
export async function bareFrame(window: Page): Promise<() => Promise<number>> {
  await window.evaluate(() => {
    const bare = Object.assign(document.createElement('output'), { id: 'bare', textContent: 'at 0' })
    document.body.append(bare)
    let at = 0
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'F9') return
      event.stopPropagation()
      bare.textContent = `at ${++at}`
    }
    addEventListener('keydown', onKey, { capture: true })
  })
  let at = 0
  return () => timeUntilShown(window, { within: '#bare', words: `at ${++at}` }, () => window.keyboard.press('F9'))
}

/** The time from the last key press or click in `act` to the frame that shows a text within an element, in milliseconds. */
export async function timeUntilShown(
  window: Page,
  wanted: { within: string; words: string },
  act: () => Promise<unknown>,
): Promise<number> {
  const timing = await window.evaluateHandle(({ within, words }) => {
    const done = new AbortController()
    let pressedAt = Number.NaN
    for (const name of ['keydown', 'pointerup'])
      addEventListener(name, ({ timeStamp }) => (pressedAt = timeStamp), { capture: true, signal: done.signal })
    const took = new Promise<number>((resolve) => {
      const look = () => {
        if (!document.querySelector(within)?.textContent.includes(words)) return void requestAnimationFrame(look)
        done.abort()
        // A timer that is set during a frame runs once the frame has been drawn.
        setTimeout(() => resolve(performance.now() - pressedAt))
      }
      look()
    })
    return { took }
  }, wanted)
  await act()
  return timing.evaluate(({ took }) => took)
}
