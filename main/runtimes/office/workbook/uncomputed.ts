import { cellPosition, referencedAreas, withoutTexts, type Area } from './cell-references.ts'
import type { Cell, Result } from './cells.ts'

/** A cell of a workbook with its result in LibreOffice's copy. */
export type ComputedCell = { sheet: string; cell: Cell; result: Result; formula?: string }

/**
 * The cells whose values LibreOffice can't compute. Their formula calls a function that it lacks, or depends on such a cell, directly or
 * indirectly.
 */
export function findUncomputed(
  cells: readonly ComputedCell[],
  { hasMacros }: { hasMacros: boolean },
): { cells: ReadonlySet<ComputedCell>; functions: string[] } {
  const functions = new Set<string>()
  const found = new Set<ComputedCell>()
  const places = new CellPlaces()
  const add = (each: ComputedCell) => {
    found.add(each)
    places.add(each.sheet, each.cell.ref)
  }
  for (const each of cells) {
    const missing = missingFunctions(each, hasMacros)
    if (missing.length === 0) continue
    missing.forEach((name) => functions.add(name))
    add(each)
  }
  if (found.size === 0) return { cells: found, functions: [] }

  // Formulas mostly come after the cells that they depend on, so one pass finds most. Passes in both directions find the others.
  let rest = cells.flatMap((each) => {
    const areas = found.has(each) ? [] : areasOf(each)
    return areas.length > 0 ? [{ each, areas }] : []
  })
  let looks = 0
  for (let known = -1; known !== found.size;) {
    if (looks > MAX_LOOKS) {
      rest.forEach(({ each }) => found.add(each))
      break
    }
    known = found.size
    rest = rest
      .filter(({ areas, each }) => {
        looks += areas.length
        if (!areas.some((area) => places.isAnyIn(area))) return true
        add(each)
        return false
      })
      .toReversed()
  }
  return { cells: found, functions: Array.from(functions).toSorted() }
}

/**
 * A limit, because formulas that depend on each other in random order could take millions of passes. Cells that are left then keep their
 * values as well, and Excel computes them when it opens the file.
 */
const MAX_LOOKS = 10_000_000

/** Files mark Excel's newer functions with the first of these prefixes, and some with both. */
const UNKNOWN_FUNCTION = /(?<![\p{L}\p{N}_.])(_xlfn\.)?(?:_xlws\.)?([a-z_][a-z\d_.]*)\(/gu

/**
 * The functions that LibreOffice lacks. It writes known functions in capitals and unknown ones in lowercase. One that Excel doesn't have
 * either is a spelling mistake, unless the workbook's macros may define it.
 */
function missingFunctions({ result }: ComputedCell, hasMacros: boolean): string[] {
  const formula = withoutTexts(result.formula ?? '').replace(/'(?:[^']|'')*'/g, '')
  return Array.from(formula.matchAll(UNKNOWN_FUNCTION)).flatMap(([, isExcels, name = '']) =>
    isExcels || hasMacros ? [name.toUpperCase()] : [],
  )
}

function areasOf({ cell, formula, sheet }: ComputedCell): Area[] {
  if (formula !== undefined) return referencedAreas(formula, sheet)
  const position = cellPosition(cell.filledFrom ?? '')
  return position ? [{ sheet, top: position, bottom: position }] : []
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
