import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Drawing, DrawingWindow } from '../types/drawing.ts'
import { startDrawingBrowser, type DrawingBrowser } from './drawing-browser.ts'
import { makeWindow, type OwnDrawingWindow } from './drawing-window.ts'

export type DrawingSettings = {
  /** The browser's program. */
  browserPath: string
  /** For its profile. Made where it is missing. */
  folder: string
  /** The only hosts that drawn pages may load from, over HTTPS. */
  hosts: readonly string[]
  logger: Logger
  /** Drawn at the same time; the others wait. */
  mostWindows?: number
  idleMs?: number
  mostMemoryBytes?: number
}

/** A browser that takes longer to start and open one, on however busy a computer, does not answer at all. */
const WINDOW_MS = 90_000

export type DrawingRoom = {
  drawing: Drawing
  /** Ends the browser; nothing is drawn any more. */
  stop(): Promise<void>
}

type Drawer = { window: Promise<OwnDrawingWindow>; isBusy: boolean }

/** The windows in which pages are drawn. The browser behind them starts with the first drawing, and ends once nobody draws any more. */
export function createDrawing(settings: DrawingSettings): DrawingRoom {
  const { logger, mostWindows = 3, idleMs = 30_000 } = settings
  const drawers = new Set<Drawer>()
  const waiting: (() => void)[] = []
  let idle: NodeJS.Timeout | undefined
  let browser: Promise<DrawingBrowser> | undefined
  let isStopped = false

  /** The private session that the windows share: one browser, which keeps nothing. */
  function drawingSession(): Promise<DrawingBrowser> {
    if (isStopped) return Promise.reject(new Error('The desktop has stopped'))
    if (browser) return browser
    const started = startDrawingBrowser(settings)
    const forget = () => {
      if (browser !== started) return
      browser = undefined
      drawers.clear()
    }
    void started.then(({ ended }) => ended).then(forget, forget)
    return (browser = started)
  }

  async function rest() {
    clearTimeout(idle)
    const leaving = browser
    browser = undefined
    drawers.clear()
    await leaving?.then(
      (running) => running.end(),
      () => {}, // It never started, as its drawings were told.
    )
  }

  async function takeDrawer(): Promise<Drawer> {
    for (;;) {
      const free = Array.from(drawers).find(({ isBusy }) => !isBusy)
      const drawer = free ?? (drawers.size < mostWindows ? { window: drawingSession().then(makeWindow), isBusy: true } : undefined)
      if (drawer) {
        clearTimeout(idle)
        drawers.add(drawer)
        drawer.isBusy = true
        return drawer
      }
      await new Promise<void>((resolve) => waiting.push(resolve))
    }
  }

  async function withWindow<Value>(work: (window: DrawingWindow) => Promise<Value>): Promise<Value> {
    const drawer = await takeDrawer()
    let isUsable = false
    try {
      const window = await withinTimeout(drawer.window, WINDOW_MS, () => new Error('Opening a window took too long'))
      const drawn = await window.lend(work)
      isUsable = window.isClean()
      return drawn
    } catch (error) {
      if (!isStopped) logger.warn('Could not draw', error)
      throw error
    } finally {
      drawer.isBusy = false
      if (!isUsable) close(drawer)
      // Who asked last is served first: what a person looks at now is what was asked for last.
      waiting.pop()?.()
      if (!Array.from(drawers).some(({ isBusy }) => isBusy)) idle = setTimeout(() => void rest(), idleMs).unref()
    }
  }

  /** Ends what still runs in it too: a page that loops for ever would hold its window for ever. */
  function close(drawer: Drawer) {
    drawers.delete(drawer)
    drawer.window.then(
      (window) => window.close(),
      () => {}, // It never opened.
    )
  }

  return {
    drawing: { withWindow },
    stop() {
      isStopped = true
      return rest()
    },
  }
}
