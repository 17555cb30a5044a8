/**
 * Identifies a page of the built-in browser everywhere: in the main process, in the window that shows it and in that window's tabs. It is
 * the id of the page tab, or of the visit in a tab's history, to which the page belongs.
 */
export type BrowserTargetId = string
/** Returns the page of a page tab, or of a visit in a tab's history. */
export const browserTargetOf = (tabId: string): BrowserTargetId => tabId

/** A page that the main process wants a window to show, as that window's pool receives it. */
export type PoolTarget = {
  id: BrowserTargetId
  /** Increases when a page is replaced by another with the same id. */
  generation: number
  /** The partition whose cookies and storage the page uses, named as in `partitions.open`. */
  partition: string
  /** The address at which a page starts that replaces another. The main process loads it. */
  src?: string
  /** Set if another page of this window opened this one: the request from that page's "opens" event. */
  opened?: string
  asleep: boolean
  /** The first load has finished, so the page can be controlled. */
  attached: boolean
}

/** Returns the id of a target's guest element. The main process uses it to claim the element. No two elements ever have the same id. */
export const guestIdOf = ({ id, generation }: Pick<PoolTarget, 'id' | 'generation'>): string => `${id}.${generation}`

/** How far a page's load has come. "idle" unless the page is loading. */
export type LoadStage = 'idle' | 'waiting' | 'committed' | 'ready'

/** A width and a height in CSS pixels. */
export type SurfaceSize = { width: number; height: number }

/** The result of the last load of a page's main frame. */
export type LastLoad = { url: string; httpResponseCode: number } | { url: string; errorCode: number; errorDescription: string }

/** The error number of a load that the person or the next load cancelled, so nothing went wrong. */
export const ABORTED_LOAD = -3

/** A small picture of a page as a data URL, and the page's address at that time. */
export type PagePicture = { page: string; url: string }
