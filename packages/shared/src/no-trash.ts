const MAX_CAUSES = 8

/**
 * The system's trash can't take a thing: its disk has no trash, or no room for one. The thing can only be deleted for good, and only the
 * person may decide that.
 */
export class NoTrashError extends Error {
  override readonly name = 'NoTrashError'
}

/** Finds a `NoTrashError` among an error and its causes. */
export function noTrashIn(error: unknown): NoTrashError | undefined {
  let link = error
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth++) {
    if (link instanceof NoTrashError) return link
    link = link.cause
  }
  return undefined
}
