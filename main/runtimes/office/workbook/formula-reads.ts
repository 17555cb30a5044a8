import { cellRange, type Area } from './cell-references.ts'

/** What formulas of a workbook can refer to by name. All names are keyed in lowercase. */
export type NamedParts = {
  /** In the order of their tabs. */
  sheets: readonly string[]
  /** A name that only one sheet knows has the key "sheet!name". */
  names: ReadonlyMap<string, DefinedName>
  tables: ReadonlyMap<string, Table>
}
export type DefinedName = { formula: string; /** The functions in it that LibreOffice lacks. */ missing: readonly string[] }
export type Table = Area & { columns: readonly string[] }

/** What a formula reads, as far as that can be told without computing it. */
export type Reads = {
  areas: readonly Area[]
  /** It may read further cells, which show only when it is computed. */
  isUnclear: boolean
  /** It reads other workbooks or asks a server. */
  readsElsewhere: boolean
  /** The functions in the names that it uses that LibreOffice lacks. */
  missing: readonly string[]
}

/** The cell in which a formula stands. The formula of a name stands in none. */
type Place = { sheet: string; row: number }

/** Names can use each other, so without a limit a small file could make the list endless. What is over the limit counts as unclear. */
const MOST_AREAS = 1000

const NOTHING: Reads = { areas: [], isUnclear: false, readsElsewhere: false, missing: [] }
const UNCLEAR: Reads = { ...NOTHING, isUnclear: true }
const ELSEWHERE: Reads = { ...NOTHING, readsElsewhere: true }

export function createFormulaReader(parts: NamedParts): (formula: string, place: Place) => Reads {
  const ofNames = new Map<string, Reads>()
  const readName = (name: string, sheet: string | undefined): Reads | undefined => {
    const key = [`${sheet?.toLowerCase()}!${name.toLowerCase()}`, name.toLowerCase()].find((each) => parts.names.has(each))
    const defined = key === undefined ? undefined : parts.names.get(key)
    if (key === undefined || !defined) return undefined
    const known = ofNames.get(key)
    if (known) return known
    // For a name that leads back to itself.
    ofNames.set(key, UNCLEAR)
    const inside = read(defined.formula, undefined)
    const reads = { ...inside, missing: Array.from(new Set([...inside.missing, ...defined.missing])) }
    ofNames.set(key, reads)
    return reads
  }
  const read = (formula: string, place: Place | undefined): Reads => {
    const areas: Area[] = []
    const missing = new Set<string>()
    let [isUnclear, readsElsewhere] = [false, false]
    const add = (each: Reads) => {
      if (areas.length + each.areas.length <= MOST_AREAS) areas.push(...each.areas)
      else isUnclear = true
      isUnclear ||= each.isUnclear
      readsElsewhere ||= each.readsElsewhere
      each.missing.forEach((name) => missing.add(name))
    }
    let sheets: readonly string[] | undefined
    for (const [token, quoted, first, last, next, brackets] of formula.matchAll(TOKEN)) {
      const prefix = quoted?.replaceAll("''", "'") ?? (next === '!' ? [first, last].filter(Boolean).join(':') : undefined)
      if (prefix !== undefined) {
        const named = prefix.replace(OWN_WORKBOOK, '')
        if (named.includes('[')) add(ELSEWHERE)
        sheets = spanOf(named, parts.sheets)
        continue
      }
      if (brackets !== undefined && !OWN_WORKBOOK.test(brackets)) add(/^\[[[#@]/.test(brackets) ? UNCLEAR : ELSEWHERE)
      // What a colon connects is a range only if both ends are plain cells.
      else if (token === ':') add(UNCLEAR)
      else if (first !== undefined) add(readWord(first, last, next, sheets, place))
      sheets = undefined
    }
    return { areas, isUnclear, readsElsewhere, missing: Array.from(missing) }
  }
  const readWord = (
    first: string,
    last: string | undefined,
    next: string | undefined,
    sheets: readonly string[] | undefined,
    place: Place | undefined,
  ): Reads => {
    const [sheet = place?.sheet] = sheets ?? []
    if (next === '(') {
      if (last !== undefined || READS_ANY_CELL.test(first)) return UNCLEAR
      return FETCHES.test(first) ? ELSEWHERE : (readName(first, sheet) ?? NOTHING)
    }
    if (next) {
      const table = last === undefined ? parts.tables.get(first.toLowerCase()) : undefined
      return table ? { ...NOTHING, areas: [partOfTable(table, next, place?.row)] } : UNCLEAR
    }
    const written = last === undefined ? first : `${first}:${last}`
    const range = cellRange(written)
    if (range) {
      // In a name, a reference without dollar signs means another cell for each cell that uses the name.
      const isFixed = place !== undefined || written.replace(/\$(?:[A-Z]+|\d+)|:/g, '') === ''
      const on = sheets ?? (place ? [place.sheet] : [])
      return isFixed && on.length > 0 ? { ...NOTHING, areas: on.map((each) => ({ sheet: each, ...range })) } : UNCLEAR
    }
    if (last !== undefined) return UNCLEAR
    return IS_VALUE.test(first) ? NOTHING : (readName(first, sheet) ?? UNCLEAR)
  }
  return read
}

const WORD = String.raw`[\p{L}\p{N}_.$\\?]+`
const BRACKETS = String.raw`\[(?:[^[\]']|'.|\[(?:[^[\]']|'.)*\]?)*\]?`
/**
 * Texts and error values, which hold nothing; quoted sheets; words with what follows them; what stands in brackets; and colons. What is
 * opened needn't be closed: otherwise a formula made of openings alone would be searched to its end for each of them.
 */
const TOKEN = new RegExp(
  String.raw`"(?:[^"]|"")*"?|#[A-Z_/\d]+[!?]?|'((?:[^']|'')*)'?!?|(${WORD})(?::(${WORD}))?(!|\(|${BRACKETS})?|(${BRACKETS})|:`,
  'gu',
)

/** Marks a name of the workbook itself, where the number of another workbook would be. */
const OWN_WORKBOOK = /^\[0\]/
const READS_ANY_CELL = /^(?:INDIRECT|OFFSET)$/i
const FETCHES = /^(?:_xlfn\.)?(?:CUBE[A-Z]+|DDE|IMAGE|RTD|SQL\.REQUEST|STOCKHISTORY|WEBSERVICE)$/i
const IS_VALUE = /^(?:[\d.].*|TRUE|FALSE)$/i

/** The sheets that a prefix names: one, or all from the first to the last of two. */
function spanOf(prefix: string, sheets: readonly string[]): readonly string[] {
  const [first = '', last] = prefix.split(':')
  if (last === undefined) return first ? [first] : []
  const [from, to] = [first, last].map((name) => sheets.findIndex((each) => each.toLowerCase() === name.toLowerCase()))
  return from === undefined || to === undefined || from < 0 || to < 0 ? [] : sheets.slice(Math.min(from, to), Math.max(from, to) + 1)
}

/** The columns that a reference names, or else the whole table. */
function partOfTable({ bottom, columns, sheet, top }: Table, specifier: string, row: number | undefined): Area {
  const items = Array.from(specifier.matchAll(/\[((?:[^[\]']|'.)*)\]/g), ([, item = '']) => item.replace(/'(.)/g, '$1').toLowerCase())
  const places = items.flatMap((item) => (item.startsWith('#') ? [] : columns.findIndex((column) => column.toLowerCase() === item)))
  const isWhole = places.length === 0 || places.includes(-1)
  const isOwnRow = row !== undefined && items.includes('#this row')
  return {
    sheet,
    top: { column: top.column + (isWhole ? 0 : Math.min(...places)), row: isOwnRow ? row : top.row },
    bottom: { column: isWhole ? bottom.column : top.column + Math.max(...places), row: isOwnRow ? row : bottom.row },
  }
}
