/**
 * Names a page of the built-in browser everywhere: in the main process, in the window that draws it and in that window's tabs. It is
 * the id of the page tab, or of the visit in a tab's history, that owns the page.
 */
export type BrowserTargetId = string
/** The page that a page tab, or a visit in a tab's history, shows. */
export const browserTargetOf = (tabId: string): BrowserTargetId => tabId

/** A page that the main process wants in a window, as that window's pool reads it. */
export type PoolTarget = {
  id: BrowserTargetId
  /** A page that was replaced comes back under its id with a higher one. */
  generation: number
  /** Whose cookies and storage it has; `partitions.open` takes the same name. */
  partition: string
  /** Where the page is to begin, when it takes the place of another: the main process loads it. */
  src?: string
  /** It is the window that another page of this window opened, by the request of that page's event "opens". */
  opened?: string
  asleep: boolean
  /** Its first load has settled, so it may be driven. */
  attached: boolean
}

/** What the window calls the guest element of a target, and what the main process claims it by. No two elements ever share one. */
export const guestIdOf = ({ id, generation }: Pick<PoolTarget, 'id' | 'generation'>): string => `${id}.${generation}`

/** How far a page's load is. Only a load under way leaves "idle". */
export type LoadStage = 'idle' | 'waiting' | 'committed' | 'ready'

/** A width and a height in CSS pixels. */
export type SurfaceSize = { width: number; height: number }

/** How the last load of a page's main frame ended. */
export type LastLoad = { url: string; httpResponseCode: number } | { url: string; errorCode: number; errorDescription: string }

/** The error number of a load that was given up, by the person or by the next load: nothing failed. */
export const ABORTED_LOAD = -3

/** A small picture of a page, as a data address, and the address that the page had then. */
export type PagePicture = { page: string; url: string }
