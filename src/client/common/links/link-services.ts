import { createContext, type ReactNode } from 'react'

/** What links show about things that other parts of the app know. All of it is optional, and a link works without it. */
export type LinkServices = {
  /**
   * The title that a page had when the app's browser last opened it. `watch` calls back on changes, and returns a function that stops it.
   */
  pageTitles?: { titleOf(url: string): string | undefined; watch(url: string, changed: () => void): () => void }
  /** The icon of an app at 12 px. Undefined for an app that the window doesn't know. */
  appIcon?: (slug: string) => ReactNode
  /** The program in which this computer writes mail. */
  useMailApp?: () => { name: string; iconUrl: string | null } | undefined
  /** Set for text that nobody may learn is being read, because the icon of an unknown site is requested over the internet. */
  hideSiteIcons?: boolean
}

export const LinkServicesContext = createContext<LinkServices>({})
