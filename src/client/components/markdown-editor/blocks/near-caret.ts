import { Plugin } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'

/**
 * Marks the caret's block and its neighbours. Blocks out of sight are not laid out, which makes long texts quick; in these, letters
 * typed after a new line would be lost by it.
 */
export const nearCaret = $prose(
  () =>
    new Plugin({
      props: {
        // Spaced as written text is.
        attributes: { class: 'prose-run' },
        decorations({ doc, selection: { $head } }) {
          if (!$head.depth) return null
          const index = $head.index(0)
          let from = $head.before(1) - (index ? doc.child(index - 1).nodeSize : 0)
          const blocks = doc.children.slice(Math.max(0, index - 1), index + 2)
          return DecorationSet.create(
            doc,
            blocks.map(({ nodeSize }) => Decoration.node(from, (from += nodeSize), { class: 'md-near-caret' })),
          )
        },
      },
    }),
)
