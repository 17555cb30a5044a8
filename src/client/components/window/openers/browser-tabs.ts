import type { WindowTab } from '../tab-model/window-tab.ts'

type PageOptions = { group?: string; replacing?: WindowTab; show?: boolean }

/** The window's page tabs with their live pages, as the openers use them. A window without them has pages opened by the system's browser. */
export type BrowserTabs = {
  /** A new page tab, in the group given or else the one on screen. Answers its id. */
  open(url: string | undefined, options?: PageOptions): string
  /** The group tab at that very address, or a new one. */
  openOrFocus(url: string, options?: Omit<PageOptions, 'replacing'>): string
  /** A new page tab that does not come up. */
  openBehind(url: string | undefined, group: string, id?: string): string
  /** Takes the page up in the group on screen to an address. */
  navigate(url: string): void
  /** A page in a group that another window will take. */
  openForAnotherWindow(url: string, group: string): string
  /** Brings back a tab's page after it was unloaded; false for an id that is no page's. */
  restore(id: string): boolean
  /** Gives the page of a tab the keyboard once it is there. */
  takeKeyboardOnArrival(id: string): void
}
