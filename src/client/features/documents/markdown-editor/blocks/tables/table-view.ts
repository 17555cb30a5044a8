import { tableSchema } from '@milkdown/kit/preset/gfm'
import type { NodeView } from '@milkdown/kit/prose/view'
import { $view } from '@milkdown/kit/utils'

/** A table that scrolls if it is wider than the page. */
export const tableView = $view(tableSchema.node, () => (): NodeView => {
  const dom = document.createElement('div')
  const frame = document.createElement('div')
  const table = document.createElement('table')
  const contentDOM = document.createElement('tbody')
  dom.className = 'markdown-table'
  // Like in a reply, its first words decide on which side it begins.
  table.dir = 'auto'
  frame.className = 'markdown-table-frame'
  dom.append(frame)
  frame.append(table)
  table.append(contentDOM)
  return { dom, contentDOM, ignoreMutation: ({ target, type }) => type !== 'selection' && !contentDOM.contains(target) }
})
