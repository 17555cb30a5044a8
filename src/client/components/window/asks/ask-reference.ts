/** What floats beside a place hangs on it: an element, a range of the page's text, or anything that can tell its box. */
export type AskReference = { getBoundingClientRect: () => DOMRect; contextElement?: Element }

/** A place that the person has marked and is about to say something about. */
export type PendingPlace = {
  reference: AskReference
  /** Where in the file, in words. */
  target: string
  /** The file's own words there, also while they are still being read. */
  excerpt?: string | Promise<string>
  /** Hears the id of the new ask. */
  onStaged?: (id: string) => void
  onCancel?: () => void
}
