import type { Extension } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'

const ownDirection = Decoration.line({ attributes: { dir: 'auto' } })

/** Sets the direction of each line by its script, so that Arabic and Hebrew run from the right. */
export const lineDirections: Extension = [
  EditorView.perLineTextDirection.of(true),
  EditorView.decorations.of(({ state: { doc }, visibleRanges }) => {
    const starts = new Set<number>()
    for (const { from, to } of visibleRanges) for (let at = from; at <= to; at = doc.lineAt(at).to + 1) starts.add(doc.lineAt(at).from)
    return Decoration.set(Array.from(starts, (start) => ownDirection.range(start)))
  }),
]
