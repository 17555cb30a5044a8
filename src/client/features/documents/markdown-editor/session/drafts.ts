import type { Node } from '@milkdown/kit/prose/model'
import type { EditorView } from '@milkdown/kit/prose/view'

/** A document's text and its front matter. */
export type Written = { doc: Node; frontMatter: string }

/** Returns what a document would be with the text that is being typed beside it. */
export type Draft = (now: Written) => Partial<Written>

const drafts = new WeakMap<EditorView, { all: Map<string, Draft>; onChange: () => void }>()

/** Calls back whenever a text beside the document has changed that isn't part of it yet. */
export function followDrafts(view: EditorView, onChange: () => void): void {
  drafts.set(view, { all: new Map(), onChange })
}

/**
 * Tells what is being typed in a field beside a document, such as the source of a diagram, so that it is kept like unsaved text if the app
 * ends before it becomes part of the document. Undefined once the document has it, or the person has discarded it.
 */
export function setDraft(view: EditorView, field: string, draft: Draft | undefined): void {
  const open = drafts.get(view)
  if (!open || (!draft && !open.all.has(field))) return
  if (draft) open.all.set(field, draft)
  else open.all.delete(field)
  open.onChange()
}

/** The document as it would be with all that is being typed beside it. Undefined if there is nothing. */
export function withDrafts(view: EditorView, now: Written): Written | undefined {
  const all = drafts.get(view)?.all
  return all?.size ? Array.from(all.values()).reduce((written, draft) => ({ ...written, ...draft(written) }), now) : undefined
}
