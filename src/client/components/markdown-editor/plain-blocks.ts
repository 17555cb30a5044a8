import { EditorView as CodeView } from '@codemirror/view'
import { codeMirror } from '@milkdown/crepe/feature/code-mirror'
import { cursor } from '@milkdown/crepe/feature/cursor'
import { table } from '@milkdown/crepe/feature/table'
import type { EditorPart } from './editor-part.ts'

/** What Markdown itself has: text, lists with boxes to tick, tables, code. */
export const plainBlocks: EditorPart = {
  add(crepe) {
    crepe
      // The drawn caret of the feature stands beside the browser's own.
      .addFeature(cursor, { virtual: false })
      .addFeature(table)
      // Without the handler, what another program changes in a code block scrolls the page to it.
      .addFeature(codeMirror, { extensions: [CodeView.scrollHandler.of((code) => !code.hasFocus)] })
  },
}
