import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { DrawingWindow } from '../types/drawing.ts'
import type { DrawingBrowser } from './drawing-browser.ts'
import { answerPageRequests } from './page-requests.ts'

export type OwnDrawingWindow = {
  /** Fails as soon as the page's process ends or the page exceeds its limits. */
  lend<Value>(work: (window: DrawingWindow) => Promise<Value>): Promise<Value>
  /** Whether the last document has left nothing behind that the next one could find. */
  isClean(): boolean
  close(): void
}

/** Before the document has opened, none of its scripts run, so only a slow disk or a busy computer can take this long. */
const OPENING_MS = 20_000

/** Opens a window with its own storage. So it shares no process with others, and closing it ends everything that ran in it. */
export async function makeWindow({ pipe, hosts, folder }: DrawingBrowser): Promise<OwnDrawingWindow> {
  const { browser } = pipe
  const { browserContextId } = await browser.send('Target.createBrowserContext', { disposeOnDetach: true })
  // Grants exactly these permissions: none.
  browser.tell('Browser.grantPermissions', { browserContextId, permissions: [] })
  browser.tell('Browser.setDownloadBehavior', { browserContextId, behavior: 'deny' })
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', browserContextId })
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  const page = pipe.session(sessionId)

  const broken = Promise.withResolvers<never>()
  broken.promise.catch(() => {}) // Whoever uses the window then gets the error.
  const stopListening = browser.on('Target.targetCrashed', (crashed) => {
    if (crashed.targetId === targetId) broken.reject(new Error('The page needed too much and was ended'))
  })
  const requests = answerPageRequests(page, { targetId, hosts, onTooMany: () => broken.reject(new Error('The page asks for too much')) })
  page.on('Page.javascriptDialogOpening', () => page.tell('Page.handleJavaScriptDialog', { accept: true }))
  await page.send('Page.enable')
  let isClean = true

  const soon = <Value>(answer: Promise<Value>, ms: number, what: string) =>
    withinTimeout(Promise.race([answer, broken.promise]), ms, () => new Error(`${what} took too long`))

  /** Returns whether the whole page has loaded in time. */
  async function arrive(url: string, withinMs: number): Promise<boolean> {
    const loaded = Promise.withResolvers<true>()
    let isThere = false
    const stop = page.onAny((event, params) => {
      const { frame, frameId } = params as { frame?: { id: string }; frameId?: string }
      if (event === 'Page.frameNavigated' && frame?.id === targetId) isThere = true
      // For a page that tried to navigate away, `loadEventFired` never comes.
      const isOver = event === 'Page.loadEventFired' || (event === 'Page.frameStoppedLoading' && frameId === targetId)
      if (isThere && isOver) loaded.resolve(true)
    })
    try {
      const { errorText } = await soon(page.send('Page.navigate', { url }), OPENING_MS, 'Opening the document')
      if (errorText) throw new Error(`The document does not open: ${errorText}`)
      const isLoaded = await withinTimeout(Promise.race([loaded.promise, broken.promise]), withinMs, () => false)
      if (!isLoaded) isClean = false
      return isLoaded
    } finally {
      stop()
    }
  }

  const window: DrawingWindow = {
    async load({ width, height, theme, withinMs, ...document }) {
      // The document's scripts may have left something behind, or still run.
      if (document.hasScripts) isClean = false
      page.tell('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false })
      page.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: theme }] })
      return arrive(requests.begin(document), withinMs)
    },
    async run(script, withinMs) {
      // Runs apart from the page's own scripts, which may have changed the functions that this one calls.
      const { executionContextId: contextId } = await soon(
        page.send('Page.createIsolatedWorld', { frameId: targetId }),
        withinMs,
        'The page',
      )
      const evaluation = { expression: script, contextId, awaitPromise: true, returnByValue: true, userGesture: true }
      const { result, exceptionDetails } = await soon(page.send('Runtime.evaluate', evaluation), withinMs, 'The script')
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value as unknown
    },
    async picture({ width, height, scale, withinMs }) {
      const clip = { x: 0, y: 0, width, height, scale }
      const { data } = await soon(page.send('Page.captureScreenshot', { format: 'png', clip }), withinMs, 'The picture')
      if (!data) throw new Error('Nothing was drawn')
      return Buffer.from(data, 'base64')
    },
    async pdf({ isLandscape = false, withoutBackgrounds = false, withinMs }) {
      const paper = { landscape: isLandscape, printBackground: !withoutBackgrounds, preferCSSPageSize: true }
      const asked = page.send('Page.printToPDF', { ...paper, generateDocumentOutline: true, generateTaggedPDF: true })
      const { data } = await soon(asked, withinMs, 'Printing')
      return Buffer.from(data, 'base64')
    },
    async loadSaved(saved, withinMs) {
      isClean = false
      // The browser only opens saved pages from files.
      const file = path.join(folder, `${crypto.randomUUID()}.mhtml`)
      const address = pathToFileURL(file).href
      try {
        await writeFile(file, saved, { mode: 0o600 })
        requests.beginSaved(address)
        return await arrive(address, withinMs)
      } finally {
        await rm(file, { force: true })
      }
    },
  }
  return {
    lend: (work) => Promise.race([work(window), broken.promise]),
    isClean: () => isClean,
    close() {
      stopListening()
      browser.tell('Target.disposeBrowserContext', { browserContextId })
      pipe.end(sessionId)
    },
  }
}
