import { cursor } from '@milkdown/crepe/feature/cursor'
import type { EditorPart } from './editor-part.ts'

/** What Markdown itself has: text, lists with boxes to tick, tables. */
export const plainBlocks: EditorPart = {
  add(crepe) {
    crepe
      // The drawn caret of the feature stands beside the browser's own.
      .addFeature(cursor, { virtual: false })
  },
}
