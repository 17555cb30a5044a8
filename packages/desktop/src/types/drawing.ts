/**
 * Pages drawn out of sight, in a browser of their own that keeps nothing and is gone when nobody draws. Strangers may have written
 * them: they reach no file but what `read` hands out, and no other computer but the hosts that the desktop was started with.
 */
export type Drawing = {
  /** Lends a window as soon as one is free. One whose work fails is closed, with whatever still runs in it. */
  withWindow<Value>(work: (window: DrawingWindow) => Promise<Value>): Promise<Value>
}

export type DrawingWindow = {
  /** Shows a document. Answers false when it still loads after `withinMs`; rejects when it cannot be shown. */
  load(document: DrawnDocument): Promise<boolean>
  /** Runs a script beside the document's own, as if the person had just clicked, and answers what its last expression comes to. */
  run(script: string, withinMs: number): Promise<unknown>
  /** A PNG of the document's upper left part, so many times as large as on screen. */
  picture(area: { width: number; height: number; scale: number; withinMs: number }): Promise<Uint8Array>
  /** The document on paper: with an outline, tagged, on its own paper size where it names one. */
  pdf(options: { isLandscape?: boolean; withoutBackgrounds?: boolean; withinMs: number }): Promise<Uint8Array>
  /** Shows a page as `savePage` of a guest gave it, in place of a document. Its scripts do not run. */
  loadSaved(page: string, withinMs: number): Promise<boolean>
}

export type DrawnDocument = {
  /** A path such as "/home/ada/page.html": what the document names beside itself is asked for by it. */
  path: string
  /** The document itself and the files that it asks for; nothing for those that it may not have. */
  read(path: string): Promise<DrawnFile | undefined>
  /** Whether its own scripts run. */
  hasScripts: boolean
  width: number
  height: number
  theme: 'light' | 'dark'
  withinMs: number
}
export type DrawnFile = { type: string; body: Uint8Array }
