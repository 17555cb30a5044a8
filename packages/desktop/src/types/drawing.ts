/**
 * Draws pages out of sight, in a separate browser that keeps nothing and ends when nobody draws. Strangers may have written the pages. They
 * can read only the files that `read` returns, and can reach no computer except the hosts that the desktop was started with.
 */
export type Drawing = {
  /** Lends a window as soon as one is free. If the work fails, the window is closed, with whatever still runs in it. */
  withWindow<Value>(work: (window: DrawingWindow) => Promise<Value>): Promise<Value>
}

export type DrawingWindow = {
  /** Shows a document. Returns false if it is still loading after `withinMs`. Rejects if it can't be shown. */
  load(document: DrawnDocument): Promise<boolean>
  /** Runs a script next to the document's own, as if the person had just clicked. Returns the value of its last expression. */
  run(script: string, withinMs: number): Promise<unknown>
  /** A PNG of the document's upper left part, enlarged by `scale`. */
  picture(area: { width: number; height: number; scale: number; withinMs: number }): Promise<Uint8Array>
  /** The document as a tagged PDF with an outline. Uses the document's own paper size if it names one. */
  pdf(options: { isLandscape?: boolean; withoutBackgrounds?: boolean; withinMs: number }): Promise<Uint8Array>
  /** Shows a page that was saved with a guest's `savePage`, instead of a document. The page's scripts don't run. */
  loadSaved(page: string, withinMs: number): Promise<boolean>
}

export type DrawnDocument = {
  /** A path such as "/home/ada/page.html". The document's relative addresses are resolved against it. */
  path: string
  /** Returns the document itself and the files that it asks for, or undefined for files that it may not have. */
  read(path: string): Promise<DrawnFile | undefined>
  /** Whether the document's own scripts run. */
  hasScripts: boolean
  width: number
  height: number
  theme: 'light' | 'dark'
  withinMs: number
}
export type DrawnFile = { type: string; body: Uint8Array }
