import type { EditorView } from '@codemirror/view'

export type Offscreen = 'above' | 'below'

/** A line that shows less than this at an edge counts as out of view. */
const EDGE_PX = 12

/** Whether a position is above or below the visible part. Undefined if it is visible. */
export function offscreenOf(view: EditorView, offset: number): Offscreen | undefined {
  const { bottom, top } = view.lineBlockAt(Math.min(offset, view.state.doc.length))
  const seen = view.scrollDOM.getBoundingClientRect()
  const visibleBottom = seen.top + view.scrollDOM.clientHeight * view.scaleY
  if (view.documentTop + top * view.scaleY > visibleBottom - EDGE_PX) return 'below'
  return view.documentTop + bottom * view.scaleY < seen.top + EDGE_PX ? 'above' : undefined
}
