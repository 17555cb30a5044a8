export type GridColumn = {
  /** It may be empty. */
  name: string
  /** Right for numbers, which get figures of one width. */
  align?: 'left' | 'right'
  /** What the column is declared to hold. */
  type?: string
}

/** A row's values by column; null is a database's NULL, which is no empty text. Its place in the list is its row number. */
export type GridRow = readonly (string | null)[]

/** No cell shows more, and a whole book in one would hold up the others. */
export const MAX_DRAWN_CHARS = 1000

export type GridChange = {
  row: number
  column: number
  value: string
  /** What the person saw in the cell, where others may have changed it since. */
  before?: string
}

/** What a caller hears who lets the person edit. Cells are named by `row:column`, header cells by `h:column`. */
export type GridEditing = {
  onChange: (changes: GridChange[]) => void
  onRenameColumn: (column: number, name: string) => void
  onUndo: () => void
  onRedo: () => void
  /** Hears what is being written into a cell and not handed over yet; nothing once it is, or is given up. */
  onDraft?: (draft: GridChange | undefined) => void
  /** Cells to light for a moment. */
  flashed: ReadonlySet<string>
  /** Counts the changes that came from other writers. */
  outsideChanges?: number
}

/** Selected cells by row number and source column, in the order in which they are shown. */
export type GridBlock = { rows: number[]; columns: number[] }

export const cellKey = (row: number | 'h', column: number): string => `${row}:${column}`
