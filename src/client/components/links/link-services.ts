import { createContext, type ReactNode } from 'react'

/** What links show of things that other parts of the app know. Each is optional: a link stands without it. */
export type LinkServices = {
  /** The title that a page had when the app's browser last opened it; `watch` tells of changes and answers how to stop. */
  pageTitles?: { titleOf(url: string): string | undefined; watch(url: string, changed: () => void): () => void }
  /** The icon of an app at 12 px, or nothing for an app that the window does not know. */
  appIcon?: (slug: string) => ReactNode
  /** The program in which this computer writes mail. */
  useMailApp?: () => { name: string; iconUrl: string | null } | undefined
  /** For text that nobody may learn of being read: the icon of a site that the app does not know yet is asked for on the internet. */
  hideSiteIcons?: boolean
}

export const LinkServicesContext = createContext<LinkServices>({})
