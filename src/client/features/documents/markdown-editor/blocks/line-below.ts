import { Plugin, TextSelection } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'

// A text goes on below its last block, even if that is code, a formula or a table and only footnotes follow.

/** Whether the text ends at this place between two blocks. */
export function isEndOfText({ state: { doc } }: EditorView, at: number): boolean {
  const $at = doc.resolve(at)
  return $at.depth === 0 && (!$at.nodeAfter || $at.nodeAfter.type.name === 'footnote_definition')
}

/** Adds a line between two blocks, with the caret. */
export function addLine(view: EditorView, at: number): void {
  const { schema, tr } = view.state
  tr.insert(at, schema.nodes.paragraph.create())
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, at + 1)).scrollIntoView())
  view.focus()
}

const hasLines = (name: string) => name !== 'code_block' && name !== 'table'

/** A click between such a block and the footnotes leads there. */
export const lineBelow = $prose(
  () =>
    new Plugin({
      props: {
        handleClick(view, pos, { clientY }) {
          const { doc } = view.state
          const $pos = doc.resolve(pos)
          const edges = $pos.depth ? [$pos.before(1), $pos.after(1)] : [pos]
          const at = edges.find((edge) => {
            const { nodeBefore } = doc.resolve(edge)
            if (!nodeBefore || hasLines(nodeBefore.type.name) || edge === doc.content.size || !isEndOfText(view, edge)) return false
            const [above, below] = [view.nodeDOM(edge - nodeBefore.nodeSize), view.nodeDOM(edge)]
            if (!(above instanceof Element) || !(below instanceof Element)) return false
            return above.getBoundingClientRect().bottom <= clientY && clientY < below.getBoundingClientRect().top
          })
          if (at === undefined) return false
          addLine(view, at)
          return true
        },
      },
    }),
)
