import { cursor } from '@milkdown/crepe/feature/cursor'
import type { EditorPart } from './editor-part.ts'

/** The caret between blocks, and where something dropped would land. */
export const plainBlocks: EditorPart = {
  add(crepe) {
    crepe
      // The drawn caret of the feature stands beside the browser's own.
      .addFeature(cursor, { virtual: false })
  },
}
