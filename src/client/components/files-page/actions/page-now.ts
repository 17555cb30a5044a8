import type { FilesWay } from '../../../routes/_app/files/use-files-step.ts'
import type { FileSystemHandle, ListingEntry, ListingView } from '../../file-system/contracts.ts'
import type { AskClashes } from '../placing/use-clash-questions.tsx'

/** The page as its last drawing had it, for whatever a person does there. After each wait it may be another. */
export type PageNow = {
  root: string
  view: ListingView
  /** The listing path of the folder on screen. */
  current: string
  go: FilesWay['go']
  /** Walks to a folder of this root. */
  walkTo: (path: string) => void
  /** Opens a folder on which a drag rests. */
  springInto: (path: string) => void
  /** The drag has ended. Unless it was dropped into the folder that it opened, the page goes back to where it began. */
  endSpring: (dropped: boolean) => void
  /** Gives the keyboard back to the listing, unless the person has gone on to something else. */
  focusBrowser: () => void
  listing: FileSystemHandle | null
  hostPathOf: (entry: ListingEntry) => string | undefined
  /** Why one of these stays where it is, and as it is. */
  keptReasonOf: (entries: readonly ListingEntry[]) => string | undefined
  /** The picked rows, by their listing paths. */
  selected: readonly string[]
  /** Picks rows by their listing paths. */
  select: (paths: readonly string[]) => void
  /** Picks what lies in the folder on screen, as soon as it is listed. Answers whether any of it does. */
  selectThere: (hostPaths: readonly string[]) => boolean
  /** Reads the folders on screen that don't keep up by themselves. */
  reread: () => void
  ask: AskClashes
}
