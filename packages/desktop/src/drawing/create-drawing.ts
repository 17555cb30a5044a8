import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Drawing, DrawingWindow } from '../types/drawing.ts'
import { startDrawingBrowser, type DrawingBrowser } from './drawing-browser.ts'
import { makeWindow, type OwnDrawingWindow } from './drawing-window.ts'

export type DrawingSettings = {
  browserPath: string
  /** The folder for the browser's profile, which is created if it is missing. */
  folder: string
  /** The only hosts that drawn pages may load from, over HTTPS. */
  hosts: readonly string[]
  logger: Logger
  /** How many pages are drawn at the same time. Others wait. */
  mostWindows?: number
  idleMs?: number
  mostMemoryBytes?: number
}

/** Even on a busy computer, a browser that takes longer to start and open a window isn't going to answer. */
const WINDOW_MS = 90_000

export type DrawingRoom = {
  drawing: Drawing
  /** Ends the browser. Later drawings fail. */
  stop(): Promise<void>
}

type Drawer = { window: Promise<OwnDrawingWindow>; isBusy: boolean }

/**
 * Creates the windows in which pages are drawn. The browser behind them starts with the first drawing, and ends once it has been idle for a
 * while.
 */
export function createDrawing(settings: DrawingSettings): DrawingRoom {
  const { logger, mostWindows = 3, idleMs = 30_000 } = settings
  const drawers = new Set<Drawer>()
  const waiting: (() => void)[] = []
  let idle: NodeJS.Timeout | undefined
  let browser: Promise<DrawingBrowser> | undefined
  let isStopped = false

  /** Starts the browser that all windows share, or returns the running one. It keeps nothing on disk. */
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
      () => {}, // The browser never started. The drawings have reported that.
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
      // Serve the latest request first, since it is for what the person is looking at now.
      waiting.pop()?.()
      if (!Array.from(drawers).some(({ isBusy }) => isBusy)) idle = setTimeout(() => void rest(), idleMs).unref()
    }
  }

  /** Closes the window, which also ends its scripts. Otherwise a page with an endless loop would occupy it for ever. */
  function close(drawer: Drawer) {
    drawers.delete(drawer)
    drawer.window.then(
      (window) => window.close(),
      () => {}, // The window never opened.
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
