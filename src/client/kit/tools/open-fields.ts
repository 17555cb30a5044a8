/** How to close each open field whose text only then becomes part of its document, such as a table's cell. */
const open = new Set<() => void>()

/** Call this when such a field opens. Returns a function to call when it has closed. */
export function registerOpenField(commit: () => void): () => void {
  const own = () => commit()
  open.add(own)
  return () => void open.delete(own)
}

/** Puts what has been typed into open fields into their documents. Call this before a document's last save. */
export function commitOpenFields(): void {
  // A field may open again if its document can't take the text.
  for (const commit of Array.from(open)) commit()
}
