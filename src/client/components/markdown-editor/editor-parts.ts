import { cursor } from '@milkdown/crepe/feature/cursor'
import { blocksPart } from './blocks/blocks-part.tsx'
import { codeAndHtml } from './code-and-html/code-and-html.ts'
import type { EditorPart } from './editor-part.ts'
import { insertions } from './insertions/insertions.ts'

/** The caret between blocks, and where something dropped would land. */
const plainBlocks: EditorPart = {
  add(crepe) {
    crepe
      // The drawn caret of the feature stands beside the browser's own.
      .addFeature(cursor, { virtual: false })
  },
}

/** All that the live editor consists of besides its text and the file behind it. */
export const EDITOR_PARTS: readonly EditorPart[] = [plainBlocks, codeAndHtml, insertions, blocksPart]
