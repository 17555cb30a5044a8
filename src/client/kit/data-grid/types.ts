export type GridColumn = {
  /** May be empty. */
  name: string
  /** Right-aligned columns hold numbers, and get digits of equal width. */
  align?: 'left' | 'right'
  /** The column's declared type. */
  type?: string
}

/** A row's values by column. Null is a database's NULL, which differs from an empty text. A row's number is its index in the list. */
export type GridRow = readonly (string | null)[]

/** The values of the empty row below an editable table. It becomes part of the table once something is typed in it. */
export const NEW_ROW: GridRow = []

/** Longer texts are cut in their cells, because a whole book in one cell would slow down all the others. */
export const MAX_DRAWN_CHARS = 1000

export type GridChange = {
  row: number
  column: number
  value: string
  /** What the person saw in the cell. Others may have changed it since. */
  before?: string
}

/** What was pasted, and the cells from the selected one on, as far as the table has them. */
type GridPaste = { lines: readonly (readonly string[])[]; rows: readonly number[]; columns: readonly number[] }

/** What the caller provides to make the grid editable. Cells are named by `row:column`, header cells by `h:column`. */
export type GridEditing = {
  onChange: (changes: GridChange[]) => void
  /** Writes a pasted block into its cells. The table grows if it has too few. Returns the numbers of the new rows. */
  onPaste: (paste: GridPaste) => readonly number[]
  onRenameColumn: (column: number, name: string) => void
  onUndo: () => void
  onRedo: () => void
  /** Called with the text being typed into a cell, and with undefined once it is committed or cancelled. */
  onDraft?: (draft: GridChange | undefined) => void
  /** Cells to highlight for a moment. */
  flashed: ReadonlySet<string>
  /** Counts the changes that came from other writers. */
  outsideChanges?: number
}

/** Selected cells by row number and source column, in the order in which they are shown. */
export type GridBlock = { rows: number[]; columns: number[] }

export const cellKey = (row: number | 'h', column: number): string => `${row}:${column}`
