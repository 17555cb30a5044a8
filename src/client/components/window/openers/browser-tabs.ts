import type { WindowTab } from '../tab-model/window-tab.ts'

type PageOptions = { group?: string; replacing?: WindowTab; show?: boolean }
/** The page is there already, or comes by itself. */
type OpenPageOptions = PageOptions & { id?: string | undefined; isOpen?: boolean }

/** The window's page tabs with their live pages, as its openers and agents' asks use them. */
export type BrowserTabs = {
  /** A new page tab, in the group given or else the one on screen. Answers its id, before its page is there. */
  open(url: string | undefined, options?: OpenPageOptions): string
  /** The group tab at that very address, or a new one. */
  openOrFocus(url: string, options?: Omit<PageOptions, 'replacing'>): string
  /** A new page tab that does not come up. */
  openBehind(url: string | undefined, group: string, options?: Pick<OpenPageOptions, 'id' | 'isOpen'>): string
  /** The same for a page that is only looked at, which the history says nothing of. */
  openGlance(url: string, group: string): string
  /** Takes the page up in the group on screen to an address. */
  navigate(url: string): void
  navigateTab(id: string, url: string): void
  /** Opens the page that a tab at an HTML file draws, or takes it to the file. Answers its id. */
  pageAtFile(fileUrl: string, owner: string): string
  /** Another page where a tab stands, which stays up or behind as it was. Back leads to what the tab showed. */
  pageInPlaceOf(tab: WindowTab, url: string | undefined): string
  /** A page in a group that another window will take. */
  openForAnotherWindow(url: string, group: string): string
  /** Brings back a tab's page after it was unloaded; false for an id that is no page's. */
  restore(id: string): boolean
  /** Gives the page of a tab the keyboard once it is there. */
  takeKeyboardOnArrival(id: string): void
}

/** They come a moment after the window's first picture. */
export type LateBrowserTabs = {
  now(): BrowserTabs | undefined
  /** Runs it once they are there. */
  whenThere(run: () => void): void
}

let provided: BrowserTabs | undefined
const waiting: (() => void)[] = []

export const lateBrowserTabs: LateBrowserTabs = {
  now: () => provided,
  whenThere(run) {
    if (provided) run()
    else waiting.push(run)
  },
}

export function provideBrowserTabs(tabs: BrowserTabs): void {
  provided = tabs
  for (const run of waiting.splice(0)) run()
}
