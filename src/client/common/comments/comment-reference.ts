/** What a floating card is placed beside: an element, a text range, or anything else that can return its position. */
export type CommentReference = { getBoundingClientRect: () => DOMRect; contextElement?: Element }

/** A place that the person has marked and is about to write about. */
export type PendingPlace = {
  reference: CommentReference
  /** The place in the file, in words. */
  target: string
  /** The file's text at that place, or a promise while it is being read. */
  excerpt?: string | Promise<string>
  /** Called with the id of the new ask. */
  onStaged?: (id: string) => void
  onCancel?: () => void
}
