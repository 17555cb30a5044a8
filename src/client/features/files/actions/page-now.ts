import type { FilesWay } from '../screen/use-files-step.ts'
import type { FileSystemHandle, ListingEntry, ListingView } from '../listing/contracts.ts'
import type { AskClashes } from '../page/placing/use-clash-questions.tsx'

/** The page as last rendered, for event handlers. It may change during any wait, so read it again afterwards. */
export type PageNow = {
  root: string
  view: ListingView
  /** The listing path of the current folder. */
  current: string
  go: FilesWay['go']
  /** Opens a folder of this root. */
  walkTo: (path: string) => void
  /** Opens a folder on which a drag rests. */
  springInto: (path: string) => void
  /** Opens a place outside the listing on which a drag rests, by its path on this computer. */
  springTo: (hostPath: string) => void
  /** Called when the drag has ended. Unless it was dropped into the folder that it opened, the page returns to where it was. */
  endSpring: (dropped: boolean) => void
  /** Focuses the listing, unless the person has moved on to something else. */
  focusBrowser: () => void
  listing: FileSystemHandle | null
  hostPathOf: (entry: ListingEntry) => string | undefined
  /** Why one of the entries can't be moved or changed. Undefined if all can. */
  keptReasonOf: (entries: readonly ListingEntry[]) => string | undefined
  /** The open file that the page is shown beside. */
  besideFile?: string
  /** Beside an open file, shows the row with this listing path instead, unless the person writes by now. */
  choose: (paths: readonly string[]) => void
  /** Selects rows by their listing paths. */
  select: (paths: readonly string[]) => void
  /** Selects those of the paths that are in the current folder, as soon as they are listed. Returns whether there are any. With
   * `isChosen`, a single file is then shown beside an open one. */
  selectThere: (hostPaths: readonly string[], isChosen?: boolean) => boolean
  /** Reads the visible folders again that don't update by themselves. */
  reread: () => void
  ask: AskClashes
}
