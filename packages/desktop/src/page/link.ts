import type { BootValues } from '../types/windows.ts'

/** What a window's page gets from the main process before its first script, under the global name `LINK_NAME`. */
export type PageLink = {
  /** The window's id. */
  window: string
  /** Where the app's private host answers; it ends in this run's secret. */
  base: string
  /** Missing when they were not there yet as the page was made: the page then asks for them. */
  bootValues?: BootValues
}

/** The link as the page finds it. */
export type LivePageLink = PageLink & {
  /** What the main process handed over last (`handFiles`). */
  atHand?: { key: number; files: File[] }
}

export const LINK_NAME = 'tesselwickDesktop'

/** Runs in the page, handed over as text: it may use nothing from outside itself. */
export function startLink(name: string, link: PageLink) {
  Object.assign(window, { [name]: link })
}
