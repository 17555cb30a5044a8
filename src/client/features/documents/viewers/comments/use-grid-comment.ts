import type { GridAnchor } from '../../../../kit/data-grid/data-grid.tsx'
import type { GridBlock, GridColumn, GridRow } from '../../../../kit/data-grid/types.ts'
import { blockLabel } from '../csv/quote-block.ts'
import { useAskSelection } from './comment-selection-context.ts'
import { markdownTable } from './markdown-cell.ts'

type Table = { columns: readonly GridColumn[]; rows: readonly GridRow[]; name?: string }

/** Returns a function that asks about cells of a read-only table, or undefined where no question can be asked. */
export function useGridComment(): ((table: Table, block: GridBlock, anchor: GridAnchor) => void) | undefined {
  const offers = useAskSelection()
  return (
    offers &&
    (({ columns, name, rows }, block, reference) => {
      const label = blockLabel(block, columns, columns.length)
      const quoted = block.rows.map((row) => [String(row + 1), ...block.columns.map((column) => String(rows[row]?.[column] ?? ''))])
      const quote = markdownTable([['Row', ...block.columns.map((column) => columns[column]?.name ?? '')], ...quoted])
      offers.ask({ location: name === undefined ? label : `${name} · ${label}`, quote: Promise.resolve(quote), reference })
    })
  )
}
