import type { GridAnchor } from './data-grid.tsx'
import type { GridRow } from './types.ts'

/** A row on screen, with its number in the table. */
export type ShownRow = { id: string; index: number; original: GridRow }

/** What is shown of a table, and in which order. */
export type Arrangement = { sort?: { column: number; isDescending: boolean } | undefined; words: string }

/** Cells from one place on screen to another, in columns by their source index. */
export type PlacedBlock = { first: number; last: number; columns: readonly number[] }

/** The rows of a table that is too large for the window, which somebody else keeps, sorts and filters. */
export type RowStore = {
  rowCount: number
  shownCount: number
  /** As long as what is shown, with holes where no rows are held. */
  shown: readonly ShownRow[]
  arrange: (arrangement: Arrangement) => void
  /** The block as other programs take it. */
  copy: (block: PlacedBlock, withHeaders: boolean) => Promise<string>
  onAsk?: ((block: PlacedBlock, anchor: GridAnchor) => void) | undefined
  /** Hears which rows are in view, and has them and their neighbours brought. */
  look: (first: number, last: number) => void
}
