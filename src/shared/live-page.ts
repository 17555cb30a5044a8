/**
 * What a window posts to the frame of a live page, whose document is at `getLivePageUrl`: the source of a page as it is being written.
 * The frame has an origin of its own and answers with `LivePageNews`; give it `sandbox="allow-scripts"` and heed only its own window.
 */
export type LivePageStep = {
  /** Begins a new document first. */
  open?: boolean
  pieces: string[]
  /** The page is whole. */
  close?: boolean
}

/**
 * "ready": the frame takes steps. "shows": something of the page can be seen. "loaded": a closed page has all it loads. "rest": the view,
 * which follows the foot of a growing page, stands still.
 */
export type LivePageNews = { livePage: 'ready' | 'shows' | 'loaded' | 'rest' }
