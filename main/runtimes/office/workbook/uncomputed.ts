import { cellPosition, cellRange, type Area } from './cell-references.ts'
import type { Cell, Result } from './cells.ts'
import { createFormulaReader, type NamedParts, type Reads } from './formula-reads.ts'
import { missingFunctions } from './missing-functions.ts'

/** A cell of a workbook with its result in LibreOffice's copy. */
export type ComputedCell = { sheet: string; cell: Cell; result: Result; formula?: string }

const USES_KEPT = 'they use such cells'

/**
 * The cells whose values LibreOffice can't compute, and why: those that need a function that it lacks or something from elsewhere, and all
 * that may be computed from them.
 */
export function findUncomputed(
  cells: readonly ComputedCell[],
  { hasMacros, parts }: { hasMacros: boolean; parts: NamedParts },
): ReadonlyMap<ComputedCell, string> {
  const found = new Map<ComputedCell, string>()
  const places = new CellPlaces()
  const add = (each: ComputedCell, why: string) => {
    found.set(each, why)
    places.add(each.sheet, each.cell.ref)
  }
  const readFormula = createFormulaReader(parts)
  let rest: { each: ComputedCell; areas: readonly Area[] }[] = []
  const unclear: ComputedCell[] = []
  for (const each of cells) {
    const { areas, isUnclear, missing, readsElsewhere } = readsOf(each, readFormula)
    const functions = new Set([...missingFunctions(each.result.formula ?? '', hasMacros), ...missing])
    if (functions.size > 0) add(each, `LibreOffice cannot compute ${Array.from(functions).toSorted().join(', ')}`)
    else if (readsElsewhere) add(each, 'they need another file or the network')
    else if (isUnclear) unclear.push(each)
    else if (areas.length > 0) rest.push({ each, areas })
  }
  if (found.size === 0) return found
  for (const each of unclear) add(each, 'they may use such cells, which shows only when they are computed')

  // Formulas mostly come after the cells that they depend on, so one pass finds most. Passes in both directions find the others.
  let looks = 0
  for (let known = -1; known !== found.size;) {
    if (looks > MAX_LOOKS) {
      rest.forEach(({ each }) => found.set(each, USES_KEPT))
      break
    }
    known = found.size
    rest = rest
      .filter(({ areas, each }) => {
        looks += areas.length
        if (!areas.some((area) => places.isAnyIn(area))) return true
        add(each, USES_KEPT)
        return false
      })
      .toReversed()
  }
  return found
}

/**
 * A limit, because formulas that depend on each other in random order could take millions of passes. Cells that are left then keep their
 * values as well, and Excel computes them when it opens the file.
 */
const MAX_LOOKS = 10_000_000

function readsOf({ cell, formula, sheet }: ComputedCell, read: ReturnType<typeof createFormulaReader>): Reads {
  const source = cell.filledFrom === undefined ? undefined : cellRange(cell.filledFrom)
  const areas = source ? [{ sheet, ...source }] : []
  if (formula !== undefined) return read(formula, { sheet, row: cellPosition(cell.ref)?.row ?? 0 })
  // A data table has no formula of its own.
  return { areas, isUnclear: !source, readsElsewhere: false, missing: [] }
}

/** Cells by sheet and column, with each column's rows in order. */
class CellPlaces {
  readonly #sheets = new Map<string, Map<number, number[]>>()

  add(sheet: string, ref: string): void {
    const at = cellPosition(ref)
    if (!at) return
    const columns = this.#columns(sheet)
    const rows = columns.get(at.column) ?? []
    columns.set(at.column, rows)
    rows.splice(firstFrom(rows, at.row), 0, at.row)
  }

  isAnyIn({ bottom, sheet, top }: Area): boolean {
    const columns = this.#columns(sheet)
    const isIn = (rows: readonly number[]) => (rows[firstFrom(rows, top.row)] ?? Infinity) <= bottom.row
    if (top.column === bottom.column) return isIn(columns.get(top.column) ?? [])
    for (const [column, rows] of columns) if (column >= top.column && column <= bottom.column && isIn(rows)) return true
    return false
  }

  /** Sheet names that differ only in case are the same name. */
  #columns(sheet: string): Map<number, number[]> {
    const name = sheet.toLowerCase()
    const columns = this.#sheets.get(name) ?? new Map<number, number[]>()
    this.#sheets.set(name, columns)
    return columns
  }
}

/** The index of the first row at or after the given one. */
function firstFrom(rows: readonly number[], row: number): number {
  let [low, high] = [0, rows.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if ((rows[middle] ?? Infinity) < row) low = middle + 1
    else high = middle
  }
  return low
}
