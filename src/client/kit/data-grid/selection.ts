/** A cell on screen, by the position of its row and of its column among the visible ones. */
export type Position = { row: number; column: number }
/** Every cell between the two is selected. */
export type Selection = {
  anchor: Position
  focus: Position
  /** The person hasn't chosen the cell. It is only where they can type at once. */
  isOffered?: true
}
export type Bounds = { firstRow: number; lastRow: number; firstColumn: number; lastColumn: number }
type Shown = { rowCount: number; columnCount: number }

/** The selected block, limited to what is still visible. */
export function resolveRange({ columnCount, rowCount, selection }: Shown & { selection: Selection | undefined }): Bounds | undefined {
  if (!selection) return undefined
  const { anchor, focus } = selection
  const firstRow = Math.min(anchor.row, focus.row)
  const firstColumn = Math.min(anchor.column, focus.column)
  if (firstRow >= rowCount || firstColumn >= columnCount) return undefined
  return {
    firstRow,
    lastRow: Math.min(Math.max(anchor.row, focus.row), rowCount - 1),
    firstColumn,
    lastColumn: Math.min(Math.max(anchor.column, focus.column), columnCount - 1),
  }
}

export const clampPosition = ({ column, row }: Position, { columnCount, rowCount }: Shown): Position => ({
  row: Math.max(0, Math.min(row, rowCount - 1)),
  column: Math.max(0, Math.min(column, columnCount - 1)),
})

export const only = (position: Position): Selection => ({ anchor: position, focus: position })

export const offered = (position: Position): Selection => ({ ...only(position), isOffered: true })

const isSamePosition = (one: Position, other: Position): boolean => one.row === other.row && one.column === other.column
export const isSameSelection = (one: Selection, other: Selection): boolean =>
  isSamePosition(one.anchor, other.anchor) && isSamePosition(one.focus, other.focus)

const ARROWS = { ArrowDown: [1, 0], ArrowLeft: [0, -1], ArrowRight: [0, 1], ArrowUp: [-1, 0] } as const
type Arrow = keyof typeof ARROWS
export const isArrow = (key: string): key is Arrow => Object.hasOwn(ARROWS, key)
const arrowed = ({ column, row }: Position, key: Arrow): Position => ({ row: row + ARROWS[key][0], column: column + ARROWS[key][1] })

/** A key that goes on to the next cell, or back to the one before. */
export type GridStep = { key: Arrow | 'Enter' | 'Tab'; isBack: boolean }

/** The cell after a step. Enter returns to the column in which a run of Tabs began. */
export function steppedFrom(from: Position, { isBack, key }: GridStep, runFrom: number | undefined, shown: Shown): Position {
  if (isArrow(key)) return clampPosition(arrowed(from, key), shown)
  const { column, row } = from
  if (key === 'Enter') return clampPosition(isBack ? { row: row - 1, column } : { row: row + 1, column: runFrom ?? column }, shown)
  const next = column + (isBack ? -1 : 1)
  if (next >= shown.columnCount) return clampPosition({ row: row + 1, column: 0 }, shown)
  if (next < 0 && row > 0) return { row: row - 1, column: shown.columnCount - 1 }
  return clampPosition({ row, column: next }, shown)
}

type MovingKey = { key: string; shiftKey: boolean; isCommand: boolean }

/** The selection after a key press. Undefined for a key that doesn't move it. `lastRow` is the last one with values. */
export function movedSelection(
  { isCommand, key, shiftKey }: MovingKey,
  selection: Selection | undefined,
  { lastRow, ...shown }: Shown & { lastRow: number },
) {
  const target = targetOf(key, isCommand, selection?.focus ?? { row: 0, column: 0 }, { ...shown, lastRow })
  if (!target) return undefined
  // In a table that was just opened, the first arrow leads to the first cell.
  if (!selection && key.startsWith('Arrow')) return only({ row: 0, column: 0 })
  const focus = clampPosition(target, shown)
  return shiftKey && selection ? { anchor: selection.anchor, focus } : only(focus)
}

function targetOf(key: string, isCommand: boolean, from: Position, shown: { columnCount: number; lastRow: number }): Position | undefined {
  if (isArrow(key)) return arrowed(from, key)
  const { row } = from
  switch (key) {
    case 'Home':
      return { row: isCommand ? 0 : row, column: 0 }
    case 'End':
      return { row: isCommand ? shown.lastRow : row, column: shown.columnCount - 1 }
    default:
      return undefined
  }
}
