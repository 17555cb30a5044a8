import { Fragment, type Node, type Schema, type Slice } from '@milkdown/kit/prose/model'
import { Selection } from '@milkdown/kit/prose/state'
import { selectedRect } from '@milkdown/kit/prose/tables'
import type { EditorView } from '@milkdown/kit/prose/view'
import { LINE_BREAK } from '../../insertions/pasted-html.ts'
import { linesOf } from '../block-kinds.ts'

/** The cells of a copied table, by row. Empty if there is no table. */
export function copiedTableCells({ content }: Slice, schema: Schema): Fragment[][] {
  const rows: Fragment[][] = []
  content.descendants((node) => {
    if (node.type.spec.tableRole === 'row') rows.push(node.children.map((cell) => inOneCell(cell.content, schema)))
    return node.type.spec.tableRole === 'table'
  })
  return rows
}

/** A new table with these cells. */
export function tableOf(rows: readonly (readonly Fragment[])[], schema: Schema): Node {
  const { paragraph, table, table_cell, table_header, table_header_row, table_row } = schema.nodes
  const withCells = (cells: readonly Fragment[], isHead: boolean) =>
    (isHead ? table_header_row : table_row).create(
      null,
      cells.map((cell) => (isHead ? table_header : table_cell).create({ alignment: null }, paragraph.create(null, cell))),
    )
  return table.create(
    null,
    rows.map((cells, index) => withCells(cells, !index)),
  )
}

/** The blocks' text as a single line, because a cell is one line in the file and blocks in it would break the table. */
export function inOneCell(content: Fragment, schema: Schema): Fragment {
  const lineBreak = schema.nodes.html.create({ value: LINE_BREAK })
  const lines = content.firstChild?.isInline ? [content] : content.content.flatMap((block) => linesOf(block, schema))
  const words = lines
    .filter(({ size }) => size)
    .flatMap((line, index) => [
      ...(index ? [lineBreak] : []),
      ...line.content.map((node) => (node.type.name === 'hardbreak' ? lineBreak : node)),
    ])
  return Fragment.from(words)
}

/** Replaces cells, starting at the caret's. The table grows if they don't fit. */
export function fillCells(view: EditorView, cells: readonly (readonly Fragment[])[]): void {
  const { left, table, tableStart, top } = selectedRect(view.state)
  const { paragraph, table_cell, table_header } = view.state.schema.nodes
  const rows = Math.max(table.childCount, top + cells.length)
  const columns = Math.max(table.firstChild?.childCount ?? 0, left + Math.max(...cells.map((row) => row.length)))
  const [head] = table.children
  const cellAt = (row: number, column: number): Node => {
    const before = table.maybeChild(row)?.maybeChild(column)
    const given = cells[row - top]?.[column - left]
    if (before && !given) return before
    const type = row ? table_cell : table_header
    return type.create({ alignment: head.maybeChild(column)?.attrs.alignment ?? null }, paragraph.create(null, given))
  }
  const next = Array.from({ length: rows }, (_row, row) =>
    (table.maybeChild(row) ?? table.child(table.childCount - 1)).copy(
      Fragment.from(Array.from({ length: columns }, (_cell, column) => cellAt(row, column))),
    ),
  )
  const tr = view.state.tr.replaceWith(tableStart, tableStart + table.content.size, next)
  // Put the caret into the last of them.
  const last = top + cells.length - 1
  const past = next.slice(0, last).reduce((size, row) => size + row.nodeSize, 0)
  const within = next[last].children.slice(0, left + cells[cells.length - 1].length).reduce((size, cell) => size + cell.nodeSize, 0)
  view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(tableStart + past + within), -1)).scrollIntoView())
}
