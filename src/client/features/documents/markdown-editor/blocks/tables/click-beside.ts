import { Plugin, Selection } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'
import { isFromRight } from './change-table.ts'

/** A click beside a table's row leads to the row's nearest cell. The browser would take the table's first or last one. */
export const clickBesideRow = $prose(
  () =>
    new Plugin({
      props: {
        handleClick(view, pos, { clientX, clientY, target }) {
          const { node } = view.domAtPos(pos)
          const table = (node instanceof Element ? node : node.parentElement)?.closest('table')
          if (!table || (target instanceof Node && table.contains(target))) return false
          const row = Array.from(table.rows).find((each) => {
            const { bottom, top } = each.getBoundingClientRect()
            return top <= clientY && clientY < bottom
          })
          const isBefore = clientX < table.getBoundingClientRect().left !== isFromRight(table)
          const cell = row?.cells[isBefore ? 0 : row.cells.length - 1]
          if (!cell) return false
          const { doc, tr } = view.state
          const place = doc.resolve(view.posAtDOM(cell, isBefore ? 0 : cell.childNodes.length))
          view.dispatch(tr.setSelection(Selection.near(place, isBefore ? 1 : -1)))
          return true
        },
      },
    }),
)
