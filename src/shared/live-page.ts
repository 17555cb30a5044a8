/**
 * A message from a window to the frame of a live page, whose document is at `getLivePageUrl`. It contains source text of a page that is
 * still being written. The frame has an origin of its own and answers with `LivePageNews`. Give it `sandbox="allow-scripts"`, and only
 * accept messages from its own window.
 */
export type LivePageStep = {
  /** Starts a new document first. */
  open?: boolean
  pieces: string[]
  /** The page is complete. */
  close?: boolean
}

/**
 * "ready": the frame accepts messages. "shows": the first part of the page is visible. "loaded": a complete page has loaded everything.
 * "rest": the view, which scrolls along with a growing page, has come to rest.
 */
export type LivePageNews = { livePage: 'ready' | 'shows' | 'loaded' | 'rest' }
