/**
 * Turns a grid's counts into the first reason why nothing shows, with a callback that undoes it
 * where there is one.
 */
type EmptyGridInput = {
  rowCount: number
  visibleColumnCount: number
  visibleRowCount: number
  showAllColumns: () => void
  clearFilter: () => void
}
export type EmptyGrid = { message: string; action?: { label: string; run: () => void } }

/** The message of a grid that has nothing to show. */
export function describeEmptyGrid(grid: EmptyGridInput): EmptyGrid | undefined {
  // Must come before the filter's check, because a table without rows has no visible ones either,
  // and clearing the filter wouldn't help.
  if (grid.rowCount === 0) return { message: 'This table has no rows.' }
  if (grid.visibleColumnCount === 0)
    return { message: 'Every column is hidden.', action: { label: 'Show all columns', run: grid.showAllColumns } }
  if (grid.visibleRowCount === 0) return { message: 'No rows match the filter.', action: { label: 'Clear filter', run: grid.clearFilter } }
  return undefined
}
