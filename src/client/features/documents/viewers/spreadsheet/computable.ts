import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** Stands in a cell whose formula has no saved result and can't be computed, and in all cells that are computed from it. */
export const NOT_COMPUTED = '#CALC!'

/** A formula's cell without a value. A formula whose result is an empty text says that it is text. */
const WITHOUT_RESULT =
  /<c\b((?![^>]*\st="str")[^>]*)>\s*(<f\b(?:[^>]*\/>|[^>]*>[^<]*<\/f>))\s*(?:<v(?:\s[^>]*)?\/>|<v(?:\s[^>]*)?>\s*<\/v>)?\s*<\/c>/g

const SHEETS = /^xl\/worksheets\/[^/]+\.xml$/
const LAST_ROW = 1_048_576

export type Computable = {
  /** The parts of the workbook that change, by name. */
  changed: ReadonlyMap<string, string>
  /** Whether formulas were saved without their results. */
  lacksResults: boolean
  /** A formula of the changed parts as it stands in the file. */
  asInFile: (formula: string) => string
}

/**
 * Changes a workbook so that the viewer's component computes it correctly. The component can't compute references to whole columns and
 * rows, and takes what it can't compute for an empty cell.
 */
export async function makeComputable({ names, read }: OfficeParts): Promise<Computable> {
  const sheets = names.filter((name) => SHEETS.test(name))
  let end = 1
  const taken = new Set<number>()
  for (const name of sheets) {
    const sheet = await read(name)
    end = Math.max(end, lastRowOf(sheet) + 1)
    for (const [, row] of sheet.matchAll(/\$(\d+)/g)) taken.add(Number(row))
  }
  // Computing a million empty rows takes seconds for each formula. A row that no formula names tells the added ends from the file's own.
  while (taken.has(end)) end++
  end = Math.min(end, LAST_ROW)

  const changed = new Map<string, string>()
  let lacksResults = false
  for (const name of [...sheets, ...names.filter((each) => each === 'xl/workbook.xml')]) {
    const before = await read(name)
    const after = before
      .replace(WITHOUT_RESULT, (_, attributes: string, formula: string) => {
        lacksResults = true
        return `<c${attributes.replace(/\st="[^"]*"/, '')} t="e">${formula}<v>${NOT_COMPUTED}</v></c>`
      })
      .replace(FORMULAS, (_, tag: string, formula: string) => tag + withEnds(formula, end))
    if (after !== before) changed.set(name, after)
  }
  const added = new RegExp(String.raw`(\$?[A-Z]{1,3})\$1:(\$?[A-Z]{1,3})\$${end}(?!\d)|\$A(\$?\d+):\$XFD(\$?\d+)`, 'gi')
  return {
    changed,
    lacksResults,
    asInFile: (formula) =>
      formula.replace(added, (_, column?: string, lastColumn?: string, row?: string, lastRow?: string) =>
        column ? `${column}:${lastColumn}` : `${row}:${lastRow}`,
      ),
  }
}

/** The formulas of cells and of the person's own names. */
const FORMULAS = /(<(?:f|definedName)\b(?![^>]*(?:"_xlnm\.|\/>))[^>]*>)([^<]+)/g

function lastRowOf(sheet: string): number {
  const start = sheet.lastIndexOf('<row')
  if (start < 0) return 0
  const [, row] = /\sr="(\d+)"/.exec(sheet.slice(start, sheet.indexOf('>', start))) ?? []
  // Without numbers, rows follow each other.
  return row ? Number(row) : sheet.split('<row').length
}

/** Their result depends on the empty cells below the last row. */
const COUNTS_EMPTY = /\b(?:ROWS|COUNTBLANK)\(/i

/** Texts, quoted sheets and the columns of tables, which stay as they are, and references to whole columns or rows. */
const REFERENCES =
  /"(?:[^"]|"")*"?|'(?:[^']|'')*'?|\[(?:[^[\]]|\[[^\]]*\])*\]?|(?<![\p{L}\p{N}_.$\\:?])(?:(\$?[A-Z]{1,3}):(\$?[A-Z]{1,3})|(\$?\d{1,7}):(\$?\d{1,7}))(?![\p{L}\p{N}_.$\\(!:[])/giu

/** Gives whole columns and rows an end. What a shared formula moves from cell to cell still moves. */
function withEnds(formula: string, end: number): string {
  if (!formula.includes(':') || COUNTS_EMPTY.test(formula)) return formula
  const plain = formula.replace(/&(?:quot|#34);/g, '"').replace(/&(?:apos|#39);/g, "'")
  const ended = plain.replace(REFERENCES, (all, column?: string, lastColumn?: string, row?: string, lastRow?: string) => {
    if (column) return `${column}$1:${lastColumn}$${end}`
    return row ? `$A${row}:$XFD${lastRow}` : all
  })
  return ended === plain ? formula : ended
}
