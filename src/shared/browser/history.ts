/** A page that the person visited, by the last time they did, in milliseconds. */
export type HistoryPage = { url: string; title?: string; favicon?: string; visitedAt: number }

/** What the browser's start page offers: sites visited again and again, and the last pages. */
export type StartPages = { frequent: HistoryPage[]; recent: HistoryPage[] }

/** How many pages the person visited in some time, and on which sites, the most visited first. */
export type HistorySummary = { count: number; hosts: string[] }

/** Something that the person opened, for the list of what they did: "open-with" is a file opened in another program. */
export type PersonHistoryRow =
  | { kind: 'page'; at: string; url: string; title?: string }
  | { kind: 'file'; at: string; path: string }
  | { kind: 'open-with'; at: string; path: string; app?: string }

/** Everything that such a row stands for: the same thing, opened from `since` to `at`, both included, in milliseconds. */
export type HistoryOpening = { since: number; at: number } & (
  | { kind: 'page'; url: string }
  | { kind: 'file' | 'open-with'; path: string; app?: string }
)

/** What the browser keeps of the sites themselves. It can't tell when any of it was written, so it is cleared as a whole. */
export type SiteDataChoice = { siteData: boolean; cache: boolean }
/** How much that is: the sites that keep cookies, the most first, and the size of the cache where it is known. */
export type SiteDataAmounts = { cookieSites: string[]; cacheBytes?: number }
