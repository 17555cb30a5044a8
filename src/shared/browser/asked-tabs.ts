import type { DownloadEnd } from './downloads.ts'
import type { BrowserTargetId } from './targets.ts'

/** A page, or what the person picked in its menu, asks for a tab beside it. */
export type AskedTab = {
  url: string
  /** The page that asks. */
  targetId: BrowserTargetId
  /** The id that the tab is to have. */
  tabId?: string
  background: boolean
  newWindow?: boolean
  /** The main process brings its page, which the asking one has opened: nothing is to be loaded in it. */
  isOpen?: boolean
}

/** What pages do to the tabs that they stand in, and what came of their downloads. */
export type TabNews =
  | ({ type: 'open' } & AskedTab)
  /** It closed itself. */
  | { type: 'close'; targetId: BrowserTargetId }
  /** The address turned out to be a download, before any page came. */
  | { type: 'becameDownload'; targetId: BrowserTargetId }
  | ({ type: 'downloadEnded' } & DownloadEnd)
