import './blocks.css'
import { remarkStringifyOptionsCtx } from '@milkdown/kit/core'
import { blockquoteAttr, bulletListAttr, orderedListAttr } from '@milkdown/kit/preset/commonmark'
import type { EditorPart } from '../editor-part.ts'
import { blockKeys, typedDivider } from './block-keys-plugin.ts'
import { calloutDecorations, keepCalloutMarkers, leaveMarker } from './callouts.ts'
import { followedEditor } from './follow-editor.ts'
import { BlockHandle } from './handle/block-handle.tsx'
import { nearCaret } from './near-caret.ts'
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
