/** A page that the person visited. `visitedAt` is their last visit, in milliseconds. */
export type HistoryPage = { url: string; title?: string; favicon?: string; visitedAt: number }

/** What the browser's start page shows: frequently visited sites, and the most recent pages. */
export type StartPages = { frequent: HistoryPage[]; recent: HistoryPage[] }

/** How many pages the person visited in a period, and on which sites, the most visited first. */
export type HistorySummary = { count: number; hosts: string[] }

/** Something that the person opened, for their history. "open-with" is a file that was opened in another program. */
export type PersonHistoryRow =
  | { kind: 'page'; at: string; url: string; title?: string }
  | { kind: 'file'; at: string; path: string }
  | { kind: 'open-with'; at: string; path: string; app?: string }

/** All the visits that such a row stands for: the same thing, opened between `since` and `at`, both included, in milliseconds. */
export type HistoryOpening = { since: number; at: number } & (
  | { kind: 'page'; url: string }
  | { kind: 'file' | 'open-with'; path: string; app?: string }
)

/** The browser's stored data of sites. It has no dates, so it can only be cleared as a whole. */
export type SiteDataChoice = { siteData: boolean; cache: boolean }
/** The amount of that data: the sites that store cookies, the ones with most cookies first, and the size of the cache if it is known. */
export type SiteDataAmounts = { cookieSites: string[]; cacheBytes?: number }
