/*
 * Puts the computed values of LibreOffice's copy into the cells of the original workbook and
 * reports what changed. It pairs each computed cell with its result by sheet name and reference,
 * finds out which results can't be used, and then replaces only the cells whose stored value
 * differs. The sheets' texts are cut and joined around those cells, so the rest of the XML stays
 * as written. The workbook part is marked for recalculation in any case, even if no value is new.
 */
import { cellName, cellPosition } from './cell-references.ts'
import { computedCells, cellResultOf, withCachedValue, type Cell, type Result } from './cells.ts'
import { namedPartsOf } from './named-parts.ts'
import { findUncomputed, type ComputedCell } from './uncomputed.ts'
import { formulaResults, sharedStrings, sheetsOf, withFullCalcOnLoad } from './workbook-parts.ts'
import { resolvePart, workbookPart, ZipPackage } from './zip-package.ts'

export type WriteBackOutcome = {
  /** The workbook with its new values. Parts without formulas are unchanged. */
  bytes: Uint8Array
  /**
   * Formulas whose results could be used, so without those in `kept`. Cells that an array formula
   * only fills don't count.
   */
  formulas: number
  /** How many formulas had another value in the file. */
  changed: number
  /**
   * Formulas whose computed result is itself an error. They are written and counted like others.
   */
  errors: { cell: string; error: string; formula: string }[]
  /** Cells that keep their old value because LibreOffice can't compute them, by the reason. */
  kept: ReadonlyMap<string, string[]>
}

/** Copies the values that LibreOffice computed in its copy into the original workbook. */
export async function writeBack(input: Uint8Array, copy: Uint8Array): Promise<WriteBackOutcome> {
  const workbook = await ZipPackage.read(input)
  const computedCopy = await ZipPackage.read(copy)
  const results = await formulaResults(computedCopy)
  const sheets: { part: string; text: string; computed: ComputedCell[] }[] = []
  for (const { name, part } of await sheetsOf(workbook)) {
    const text = (await workbook.text(part)) ?? ''
    sheets.push({ part, text, computed: Array.from(computedCells(text)).flatMap((cell) => computedOf(name, cell, results)) })
  }
  // Formulas can read cells of other sheets, so the cells of all sheets are needed before it can
  // be decided which results to use.
  const computed = sheets.flatMap((sheet) => sheet.computed)
  const main = await workbookPart(workbook)
  const hasMacros = workbook.has(resolvePart(main, 'vbaProject.bin'))
  const uncomputed = findUncomputed(computed, { hasMacros, parts: await namedPartsOf(workbook, computedCopy, hasMacros) })
  // Old values refer to the workbook's own shared strings. The results were already resolved with
  // those of the copy.
  const strings = await sharedStrings(workbook)

  const texts = new Map<string, string>()
  let changed = 0
  for (const { computed: cells, part, text } of sheets) {
    const pieces: string[] = []
    let done = 0
    for (const each of cells) {
      const { cell, result } = each
      const cached = cellResultOf(cell, strings)
      // `uncomputed` is keyed by object, so this lookup works only with the very objects that were
      // passed to `findUncomputed`.
      if (uncomputed.has(each) || (cached && cached.type === result.type && cached.value === result.value)) continue
      // A tiny difference is still written below but not counted. Neither is a cell that had no
      // value before.
      if (cached && cell.hasFormula && !isSameValue(cached, result)) changed += 1
      pieces.push(text.slice(done, cell.start), withCachedValue(cell, result))
      done = cell.end
    }
    if (pieces.length > 0) texts.set(part, pieces.join('') + text.slice(done))
  }
  texts.set(main, withFullCalcOnLoad((await workbook.text(main)) ?? ''))

  const formulas = computed.filter((each) => each.cell.hasFormula && !uncomputed.has(each))
  return {
    bytes: await workbook.withTexts(texts),
    formulas: formulas.length,
    changed,
    errors: formulas
      .filter(({ result }) => result.type === 'e')
      .map(({ cell, formula = '', result, sheet }) => ({ cell: cellLabel(sheet, cell.ref), error: result.value, formula })),
    kept: new Map(
      Array.from(
        Map.groupBy(uncomputed, ([, why]) => why),
        ([why, cells]) => [why, rangeLabels(cells.map(([each]) => each))] as const,
      ),
    ),
  }
}

function computedOf(sheet: string, cell: Cell, results: Awaited<ReturnType<typeof formulaResults>>): ComputedCell[] {
  // A cell without a result in the copy drops out here. It keeps its old value and appears in none
  // of the counts or lists.
  const result = results.get(sheet)?.get(cell.ref)
  if (!result) return []
  // A cell that shares a formula can lack its text, as in `<f t="shared" si="0"/>`, so the copy's
  // formula is used then.
  const formula = cell.formula ?? result.formula
  return [{ sheet, cell, result, ...(formula !== undefined && { formula }) }]
}

/** Programs add numbers in different orders, so results differ in digits that nobody sees. */
const SAME_WITHIN = 1e-13

/**
 * The tolerance is relative to the larger number: 0.3 and 0.30000000000000004 are about 6e-17
 * apart, and 3e-14 is allowed. Next to 0, any other number counts as different.
 */
function isSameValue(a: Result, b: Result): boolean {
  if (a.type !== b.type) return false
  const [first, second] = [Number(a.value), Number(b.value)]
  return a.value === b.value || (a.type === 'n' && Math.abs(first - second) <= SAME_WITHIN * Math.max(Math.abs(first), Math.abs(second)))
}

/**
 * A sheet name with other characters is quoted as in a formula, with its apostrophes doubled: It's
 * here gives 'It''s here'!A1.
 */
const cellLabel = (sheet: string, ref: string) =>
  `${/^[\p{L}_][\p{L}\p{N}_.]*$/u.test(sheet) ? sheet : `'${sheet.replaceAll("'", "''")}'`}!${ref}`

/** Names cells, and as ranges those that follow each other in a column. */
function rangeLabels(cells: readonly ComputedCell[]): string[] {
  const runs: { sheet: string; column: number; first: number; last: number }[] = []
  const at = (each: ComputedCell) => cellPosition(each.cell.ref) ?? { column: 0, row: 0 }
  // Only the latest run is compared below, so cells have to come by column and then by row.
  // Grouping by sheet keeps this order.
  const ordered = cells.toSorted((one, other) => at(one).column - at(other).column || at(one).row - at(other).row)
  for (const [sheet, ofSheet] of Map.groupBy(ordered, (each) => each.sheet))
    for (const each of ofSheet) {
      const { column, row } = at(each)
      const run = runs.at(-1)
      // A2, A3 and A5 of Data become Data!A2:A3 and Data!A5.
      if (run?.sheet === sheet && run.column === column && run.last === row - 1) run.last = row
      else runs.push({ sheet, column, first: row, last: row })
    }
  return runs.map(({ column, first, last, sheet }) => {
    const label = cellLabel(sheet, cellName({ column, row: first }))
    return first === last ? label : `${label}:${cellName({ column, row: last })}`
  })
}
