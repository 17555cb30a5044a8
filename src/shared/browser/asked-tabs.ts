import type { DownloadEnd } from './downloads.ts'
import type { BrowserTargetId } from './targets.ts'

/** A request for a tab next to a page, made by the page itself or through its context menu. */
export type AskedTab = {
  url: string
  /** The page that makes the request. */
  targetId: BrowserTargetId
  tabId?: string
  background: boolean
  newWindow?: boolean
  /** The page has already opened the tab's content, and the main process provides it. So don't load anything in the tab. */
  isOpen?: boolean
}

/** What pages do to their own tabs, and what happened to their downloads. */
export type TabNews =
  | ({ type: 'open' } & AskedTab)
  /** The page that opened this one wants it in front. */
  | { type: 'show'; targetId: BrowserTargetId }
  /** The page closed itself. */
  | { type: 'close'; targetId: BrowserTargetId }
  /** The address turned out to be a download before any page had loaded. */
  | { type: 'becameDownload'; targetId: BrowserTargetId }
  | ({ type: 'downloadEnded' } & DownloadEnd)
