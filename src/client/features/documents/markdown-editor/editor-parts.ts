import { cursor } from '@milkdown/crepe/feature/cursor'
import { blocksPart } from './blocks/blocks-part.tsx'
import { codeAndHtml } from './code-and-html/code-and-html.ts'
import type { EditorPart } from './editor-part.ts'
import { insertions } from './insertions/insertions.ts'

/** The caret between blocks, and the line that shows where a drop would go. */
const plainBlocks: EditorPart = {
  add(crepe) {
    crepe
      // The feature's own caret would appear beside the browser's.
      .addFeature(cursor, { virtual: false })
  },
}

/** Everything in the live editor besides its text and the file behind it. */
export const EDITOR_PARTS: readonly EditorPart[] = [plainBlocks, codeAndHtml, insertions, blocksPart]
