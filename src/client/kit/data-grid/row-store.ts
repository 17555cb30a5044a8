import type { GridAnchor } from './data-grid.tsx'
import type { GridRow } from './types.ts'

/** A row on screen, with its number in the table. */
export type ShownRow = { id: string; index: number; original: GridRow }

/** The filter and the order of a table's rows. */
export type Arrangement = { sort?: { column: number; isDescending: boolean } | undefined; words: string }

/** Cells between two rows on screen. The columns are named by their source index. */
export type PlacedBlock = { first: number; last: number; columns: readonly number[] }

/** Holds, sorts and filters the rows of a table that is too large for the window. */
export type RowStore = {
  rowCount: number
  shownCount: number
  /** Has an entry for every row that matches, with holes where rows aren't loaded. */
  shown: readonly ShownRow[]
  arrange: (arrangement: Arrangement) => void
  /** The block as text for the clipboard. */
  copy: (block: PlacedBlock, withHeaders: boolean) => Promise<string>
  onAsk?: ((block: PlacedBlock, anchor: GridAnchor) => void) | undefined
  /** Must be told which rows are in view, and loads them and their neighbours. */
  look: (first: number, last: number) => void
}
