/*
 * Assembles the block features of the Markdown editor into one part. While the editor is being set
 * up, it adjusts how Markdown is written and which attributes quotes and lists get, then registers
 * the plugins. Once a view exists, it starts the work that needs one, and the handles, menus and
 * toolbar are rendered beside the text. The plugin defined at the end marks the blocks around the
 * caret.
 */
import { remarkStringifyOptionsCtx } from '@milkdown/kit/core'
import { blockquoteAttr, bulletListAttr, orderedListAttr } from '@milkdown/kit/preset/commonmark'
import { Plugin } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { listIndent } from '@tesselwick/shared/markdown/item-numbers.ts'
import './blocks.css'
import type { EditorPart } from '../editor-part.ts'
import { numbersIn } from '../sync/item-numbers.ts'
import { blockKeys } from './block-keys-plugin.ts'
import { calloutDecorations, keepCalloutMarkers, leaveMarker } from './callouts.ts'
import { followedEditor } from './follow-editor.ts'
import { BlockHandle } from './handle/block-handle.tsx'
import { lineBelow } from './line-below.ts'
import { drawnLineBreaks } from './line-breaks.ts'
import { bareLineStarts } from './line-starts.ts'
import { listNumbers } from './list-numbers.ts'
import { trackPageRoom } from './placement.ts'
import { SlashMenu } from './slash-menu/slash-menu.tsx'
import { slashMenuPlugin } from './slash-menu/slash-menu-plugin.ts'
import { tableKeys } from './tables/change-table.ts'
import { clickBesideRow } from './tables/click-beside.ts'
import { TableGrips } from './tables/table-grips.tsx'
import { tableView } from './tables/table-view.ts'
import { emptyLines, itemSyntax, newItems, taskItems } from './list-items.ts'
import { SelectionToolbar } from './toolbar/selection-toolbar.tsx'
import { typedBlocks } from './typed-blocks.ts'

/** Blocks whose bullets or bars are on the side where their text starts. */
const DIRECTED = [blockquoteAttr, bulletListAttr]

/** Callouts, tasks, and everything for creating, changing and moving blocks. */
export const blocksPart: EditorPart = {
  add({ editor }, host) {
    // Only the handler for text is wrapped, and only if there is one. All other options and
    // handlers are carried over, because the update replaces the whole value.
    editor.config((ctx) =>
      ctx.update(remarkStringifyOptionsCtx, ({ handlers, ...options }) => ({
        ...options,
        handlers: { ...handlers, ...(handlers?.text && { text: keepCalloutMarkers(handlers.text) }) },
      })),
    )
    editor.config((ctx) => {
      for (const attributes of DIRECTED) ctx.set(attributes.key, () => ({ dir: 'auto' }))
      // Ordered lists get their own function because their padding depends on the numbers in them.
      // If listIndent returns nothing, the style is left out and the stylesheet's padding applies.
      ctx.set(orderedListAttr.key, (list) => {
        const indent = listIndent(numbersIn(list))
        return { dir: 'auto', ...(indent && { style: `padding-inline-start: ${indent}` }) }
      })
    })
    // Some entries may be arrays of plugins, so the list is flattened by one level. nearCaret is
    // declared further down, which works because this runs only when the part is added.
    editor.use(
      [
        calloutDecorations,
        nearCaret,
        drawnLineBreaks(host),
        bareLineStarts,
        itemSyntax,
        taskItems,
        newItems,
        emptyLines,
        tableView,
        blockKeys,
        lineBelow,
        listNumbers,
        clickBesideRow,
        typedBlocks,
        slashMenuPlugin(host),
        tableKeys,
        followedEditor,
      ].flat(),
    )
  },
  begin({ view }, { root }) {
    leaveMarker(view)
    return trackPageRoom(root.parentElement ?? root)
  },
  Beside: (props) => (
    <>
      <BlockHandle {...props} />
      <TableGrips {...props} />
      <SlashMenu {...props} />
      <SelectionToolbar {...props} />
    </>
  ),
}

/**
 * Marks the caret's block and its neighbours. To keep long texts fast, blocks out of view aren't laid out, but without a layout, letters
 * typed right after a new line would be lost.
 */
const nearCaret = $prose(
  () =>
    new Plugin({
      props: {
        // The class gives the text the spacing of written text.
        attributes: { class: 'prose-run' },
        decorations({ doc, selection: { $head } }) {
          // At depth 0 the selection's head lies between top-level blocks, so there is no block
          // around it to measure from.
          if (!$head.depth) return null
          const index = $head.index(0)
          // Starts at the previous block if there is one. With blocks of sizes 5, 8 and 4 and the
          // caret in the second, before(1) is 5 and `from` becomes 0.
          let from = $head.before(1) - (index ? doc.child(index - 1).nodeSize : 0)
          // Without the lower limit, an index of 0 would give -1, which slice counts from the end.
          const blocks = doc.children.slice(Math.max(0, index - 1), index + 2)
          // Arguments are evaluated from left to right, so each decoration starts where the last
          // one ended: 0 to 5, 5 to 13 and 13 to 17 in that example. A node decoration has to span
          // its node exactly.
          return DecorationSet.create(
            doc,
            blocks.map(({ nodeSize }) => Decoration.node(from, (from += nodeSize), { class: 'md-near-caret' })),
          )
        },
      },
    }),
)
