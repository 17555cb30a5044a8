/** What the person entered in a page that was lost before they sent it, for example because the computer shut down. */
export type KeptEntries = {
  id: string
  /** The page's tab, which is at the address again. */
  targetId: string
  /** All that was written, without what was only chosen. */
  text: string
  /** The same as markup, if some of it was formatted. */
  markup?: string
}
