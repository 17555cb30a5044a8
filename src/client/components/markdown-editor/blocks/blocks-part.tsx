import { remarkStringifyOptionsCtx } from '@milkdown/kit/core'
import { blockquoteAttr, bulletListAttr, orderedListAttr } from '@milkdown/kit/preset/commonmark'
import { Plugin } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import './blocks.css'
import type { EditorPart } from '../editor-part.ts'
import { blockKeys, typedDivider } from './block-keys-plugin.ts'
import { calloutDecorations, keepCalloutMarkers, leaveMarker } from './callouts.ts'
import { followedEditor } from './follow-editor.ts'
import { BlockHandle } from './handle/block-handle.tsx'
import { trackPageRoom } from './placement.ts'
import { SlashMenu } from './slash-menu/slash-menu.tsx'
import { slashMenuPlugin } from './slash-menu/slash-menu-plugin.ts'
import { tableKeys } from './tables/change-table.ts'
import { TableGrips } from './tables/table-grips.tsx'
import { tableView } from './tables/table-view.ts'
import { taskItems, tightItems } from './task-items.ts'
import { SelectionToolbar } from './toolbar/selection-toolbar.tsx'

/** What has its marks on the side from which its words are read. */
const DIRECTED = [blockquoteAttr, bulletListAttr, orderedListAttr]

/** Callouts and tasks, and what blocks are made, changed and moved with. */
export const blocksPart: EditorPart = {
  add({ editor }, host) {
    editor.config((ctx) =>
      ctx.update(remarkStringifyOptionsCtx, ({ handlers, ...options }) => ({
        ...options,
        handlers: { ...handlers, ...(handlers?.text && { text: keepCalloutMarkers(handlers.text) }) },
      })),
    )
    editor.config((ctx) => {
      for (const attributes of DIRECTED) ctx.set(attributes.key, () => ({ dir: 'auto' }))
    })
    editor.use(
      [
        calloutDecorations,
        nearCaret,
        tightItems,
        taskItems,
        tableView,
        blockKeys,
        typedDivider,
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
 * Marks the caret's block and its neighbours. Blocks out of sight are not laid out, which makes long texts quick; in these, letters
 * typed after a new line would be lost by it.
 */
const nearCaret = $prose(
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
