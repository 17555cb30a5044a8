import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** Stands in a cell whose formula has no saved result and can't be computed, and in all cells that are computed from it. */
export const NOT_COMPUTED = '#CALC!'

/** A formula's cell without a value. A formula whose result is an empty text says that it is text. */
const WITHOUT_RESULT =
  /<c\b((?![^>]*\st="str")[^>]*)>\s*(<f\b(?:[^>]*\/>|[^>]*>[^<]*<\/f>))\s*(?:<v(?:\s[^>]*)?\/>|<v(?:\s[^>]*)?>\s*<\/v>)?\s*<\/c>/g

const SHEETS = /^xl\/worksheets\/[^/]+\.xml$/
const WORKBOOK = 'xl/workbook.xml'
const LAST_ROW = 1_048_576

export type Computable = {
  /** The parts of the workbook that change, by name. */
  changed: ReadonlyMap<string, string>
  /** Whether formulas were saved without their results. */
  lacksResults: boolean
  /** Whether the results are those of the day on which the file was saved, and could be others today. */
  isOfSavedDay: boolean
  /** A formula of the changed parts as it stands in the file. */
  asInFile: (formula: string) => string
}

/**
 * Changes a workbook so that the viewer's component shows its true results: those that are saved in it, and only without them what the
 * component computes. The component computes all formulas or none. It can't compute references to whole columns and rows, and takes what it
 * can't compute for an empty cell.
 */
export async function makeComputable({ names, read }: OfficeParts): Promise<Computable> {
  const sheets = new Map<string, string>()
  for (const name of names.filter((each) => SHEETS.test(each))) sheets.set(name, await read(name))
  const workbook = names.includes(WORKBOOK) ? await read(WORKBOOK) : ''
  const saved = [...sheets.values()]
  // Some programs write a 0 for each formula, and leave the computing to the one that opens the file.
  const hasOnlyZeros = /\sfullCalcOnLoad="(?:1|true)"/.test(workbook) && !saved.some((sheet) => OTHER_RESULT.test(sheet))
  const lacksResults = saved.some((sheet) => sheet.search(WITHOUT_RESULT) >= 0 || (hasOnlyZeros && sheet.search(ZERO) >= 0))
  if (!lacksResults) return keepResults(sheets)

  let end = 1
  const taken = new Set<number>()
  for (const sheet of saved) {
    end = Math.max(end, lastRowOf(sheet) + 1)
    for (const [, row] of sheet.matchAll(/\$(\d+)/g)) taken.add(Number(row))
  }
  // Computing a million empty rows takes seconds for each formula. A row that no formula names tells the added ends from the file's own.
  while (taken.has(end)) end++
  end = Math.min(end, LAST_ROW)

  const changed = new Map<string, string>()
  for (const [name, before] of [...sheets, [WORKBOOK, workbook] as const]) {
    const after = (hasOnlyZeros ? before.replace(ZERO, '$1') : before)
      .replace(
        WITHOUT_RESULT,
        (_, attributes: string, formula: string) => `<c${attributes.replace(/\st="[^"]*"/, '')} t="e">${formula}<v>${NOT_COMPUTED}</v></c>`,
      )
      .replace(FORMULAS, (_, tag: string, formula: string) => tag + toCompute(formula, end))
    if (after !== before) changed.set(name, after)
  }
  const added = new RegExp(String.raw`(\$?[A-Z]{1,3})\$1:(\$?[A-Z]{1,3})\$${end}(?!\d)|\$A(\$?\d+):\$XFD(\$?\d+)`, 'gi')
  return {
    changed,
    lacksResults,
    isOfSavedDay: false,
    asInFile: (formula) =>
      formula
        .replace(UNLESS, '$1$2')
        .replaceAll(CALL, '!')
        .replace(added, (_, column?: string, lastColumn?: string, row?: string, lastRow?: string) =>
          column ? `${column}:${lastColumn}` : `${row}:${lastRow}`,
        ),
  }
}

/** The formulas of cells and of the person's own names. */
const FORMULAS = /(<(?:f|definedName)\b(?![^>]*(?:"_xlnm\.|\/>))[^>]*>)([^<]+)/g
const ZERO = /(<\/f>|<f\b[^>]*\/>)\s*<v>0<\/v>/g
const OTHER_RESULT = /(?:<\/f>|<f\b[^>]*\/>)\s*<v(?:\s[^>]*)?>(?!0<)[^<]/
const TELLS_TIME = /<f\b[^>]*>[^<]*\b(?:TODAY|NOW)\(/i

/** No sheet can have this name. The component computes nothing in a workbook that refers to a sheet that it lacks. */
const UNKNOWN_SHEET = `+'?'!$A$1`

function keepResults(sheets: ReadonlyMap<string, string>): Computable {
  const [name, sheet = ''] = Array.from(sheets).find(([, each]) => each.search(FORMULAS) >= 0) ?? []
  const [formula = ''] = sheet.match(FORMULAS) ?? []
  return {
    changed: new Map(name ? [[name, sheet.replace(formula, () => formula + UNKNOWN_SHEET)]] : []),
    lacksResults: false,
    isOfSavedDay: Array.from(sheets.values()).some((each) => TELLS_TIME.test(each)),
    asInFile: (shown) => shown.replace(UNKNOWN_SHEET, ''),
  }
}

function lastRowOf(sheet: string): number {
  const start = sheet.lastIndexOf('<row')
  if (start < 0) return 0
  const [, row] = /\sr="(\d+)"/.exec(sheet.slice(start, sheet.indexOf('>', start))) ?? []
  // Without numbers, rows follow each other.
  return row ? Number(row) : sheet.split('<row').length
}

/** What the component computes wrongly, without an error. */
const MISCOMPUTED = [
  // Several criteria at once, and any text.
  /\b(?:COUNT|SUM|AVERAGE|MAX|MIN)IFS?\([^()]*(?:\{|"\*")/i,
  /\b(?:COUNTIFS?|SUMIF|AVERAGEIF)\([^(),]*,[^(),"]*:/i,
  // Texts that come before another.
  /\b(?:COUNT|SUM|AVERAGE|MAX|MIN)IFS?\([^()]*"&lt;=?[^\d"=&.+-]/i,
  // Functions of one value that are given many.
  /\bSUMPRODUCT\(.*(?<=[A-Z])(?<!\b(?:SUM|MAX|MIN|AVERAGE|COUNTA?|SUMPRODUCT|ROWS))\([^()]*:/i,
  // Most formats.
  /\bTEXT\((?![^"]*,\s*"(?:0|0\.00|#,##0|0(?:\.00?)?%|\$#,##0\.00|yyyy-mm-dd|dd\/mm\/yyyy|mm\/dd\/yyyy|hh:mm(?::ss)?)"\))/i,
]

/** The result of these can depend on the empty cells below the last row. */
const MAY_COUNT_EMPTY = /\b(?:ROWS|COUNTBLANK|COUNTIFS?|SUMPRODUCT)\(|\bSUM\([-(]/i

/** Texts, quoted sheets and the columns of tables, which stay as they are, and references to whole columns or rows. */
const REFERENCES =
  /"(?:[^"]|"")*"?|'(?:[^']|'')*'?|\[(?:[^[\]]|\[[^\]]*\])*\]?|(?<![\p{L}\p{N}_.$\\:?])(?:(\$?[A-Z]{1,3}):(\$?[A-Z]{1,3})|(\$?\d{1,7}):(\$?\d{1,7}))(?![\p{L}\p{N}_.$\\(!:[])/giu

/** Written into the file as `"&amp;"!`. */
const CALL = '"&"!'

/** Changes a formula so that its result is right, or an error. What a shared formula moves from cell to cell still moves. */
function toCompute(formula: string, end: number): string {
  const plain = formula
    .replace(/&(?:quot|#34);/g, '"')
    .replace(/&(?:apos|#39);/g, "'")
    // The component takes the word before a "!" for a sheet's name, also in a text.
    .replace(/"(?:[^"]|"")*"/g, (text) => text.replace(/(?<=[\p{L}\p{N}_.])!/gu, CALL.replace('&', '&amp;')))
  if (MISCOMPUTED.some((wrong) => wrong.test(plain))) return unless('TRUE', withRows(plain, 1, end))
  const ended = withRows(plain, 1, end)
  const wrong = conditionsIn(ended).flatMap(missesTexts)
  // If one more empty row changes the result, so would the rest of them.
  const [one, two] = [withRows(plain, end, end), withRows(plain, end, end + 1)]
  if (one !== two && end < LAST_ROW && MAY_COUNT_EMPTY.test(plain)) wrong.push(`IFERROR((${one})&lt;&gt;(${two}),FALSE)`)
  return wrong.length ? unless(wrong.length > 1 ? `OR(${wrong.join()})` : wrong[0], ended) : ended
}

type Condition = { range: string; criterion: string }

/** What the functions in a formula look for, and where. */
function conditionsIn(formula: string): Condition[] {
  return Array.from(formula.matchAll(/\b(COUNT|SUM|AVERAGE|MAX|MIN)IF(S?)\(/gi)).flatMap(({ 0: call, 1: name, 2: several, index }) => {
    const given = argumentsIn(formula.slice(index + call.length))
    // These begin with what they add up.
    const pairs = several && name.toUpperCase() !== 'COUNT' ? given.slice(1) : given.slice(0, several ? undefined : 2)
    return pairs.flatMap((range, at) => (at % 2 || pairs[at + 1] === undefined ? [] : { range, criterion: pairs[at + 1] }))
  })
}

/** The arguments of a call, from behind its opening bracket on. */
function argumentsIn(text: string): string[] {
  const given = ['']
  let depth = 0
  for (const [part] of text.matchAll(/"(?:[^"]|"")*"|'(?:[^']|'')*'|[^]/g)) {
    if (/^[)}]$/.test(part) && depth-- === 0) break
    if (/^[({]$/.test(part)) depth++
    if (part === ',' && depth === 0) given.push('')
    else given[given.length - 1] += part
  }
  return given
}

/** Texts that other programs read as dates, times, percentages or with marks for thousands. */
const READ_BY_OTHERS = /^\s*"(?:&[lg]t;|=)*\s*[\d.]+[-/:,%][-/:,%\d.]*"\s*$/
const NO_TEXT_AS_NUMBER = /^\s*(?:[\d.]+|"\D*"|"&[lg]t;=?[\d.]+")\s*$/

/**
 * For a text that reads as a number, the component finds only numbers: "00005" also stands for equal texts, and "<>0" for all texts and empty
 * cells. Returns what tells whether there are any; nothing if the criterion can be no such text.
 */
function missesTexts({ criterion, range }: Condition): string[] {
  if (READ_BY_OTHERS.test(criterion)) return ['TRUE']
  if (NO_TEXT_AS_NUMBER.test(criterion)) return []
  const plain = `SUBSTITUTE(SUBSTITUTE(${criterion},"&lt;&gt;",""),"=","")`
  const hasOthers = `COUNT(${range})&lt;ROWS(${range})*COLUMNS(${range})`
  const isMissed = `IF(LEFT(${criterion},2)="&lt;&gt;",${hasOthers},ISNUMBER(MATCH(${plain},${range},0)))`
  return [`IFERROR(IF(ISTEXT(${criterion}),IF(ISNUMBER(VALUE(${plain})),${isMissed},FALSE),FALSE),FALSE)`]
}

/** Gives whole columns these rows, and whole rows all columns. */
const withRows = (formula: string, first: number, last: number): string =>
  formula.replace(REFERENCES, (all, column?: string, lastColumn?: string, row?: string, lastRow?: string) => {
    if (column) return `${column}$${first}:${lastColumn}$${last}`
    return row ? `$A${row}:$XFD${lastRow}` : all
  })

const unless = (isWrong: string, formula: string) => `IF(${isWrong},VALUE("?"),${formula})`
const UNLESS = /^(=?)IF\(.*?,VALUE\("\?"\),(.*)\)$/s
