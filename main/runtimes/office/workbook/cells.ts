import { cellPosition, cellRange, isInRange, type CellRange } from './cell-references.ts'
import { attribute, decodeXml, elementFinder, xmlElementsIn, encodeXml } from './xml-text.ts'

/** A cell as it is written in the XML of its sheet. */
export type Cell = {
  ref: string
  /** The namespace prefix of the element, with its colon. */
  prefix: string
  attributes: string
  inner?: string
  start: number
  end: number
  /** Also true if the cell shares another one's formula. */
  hasFormula: boolean
  formula?: string
  /** The cell whose formula also fills this one, as with an array or a data table. */
  filledFrom?: string
  type?: string
  value?: string
}

/** The result of a formula: a number, a boolean, an error or a text. */
export type Result = { type: 'b' | 'e' | 'n' | 'str'; value: string; formula?: string }

const findCell = elementFinder('c')
const findFormula = elementFinder('f')
const findValue = elementFinder('v')
const TYPE = /(?<!\s)\s+t\s*=\s*(?:"[^"]*"|'[^']*')/

export function* cellsOf(sheet: string): Generator<Cell> {
  for (const { attributes, end, inner, prefix, start } of xmlElementsIn(sheet, findCell)) {
    const ref = attribute(attributes, 'r')
    if (ref === undefined) continue
    const formula = inner === undefined ? undefined : findFormula(inner)
    const value = inner === undefined ? undefined : findValue(inner)?.inner
    const type = attribute(attributes, 't')
    yield {
      ref,
      prefix,
      attributes,
      ...(inner !== undefined && { inner }),
      start,
      end,
      hasFormula: formula !== undefined,
      ...(formula?.inner && { formula: decodeXml(formula.inner) }),
      ...(type !== undefined && { type }),
      ...(value !== undefined && { value: decodeXml(value) }),
    }
  }
}

/** The cells that have a formula, and those filled by another cell's formula. */
export function* computedCells(sheet: string): Generator<Cell> {
  let sources: { ref: string; range: CellRange }[] = []
  let row = 0
  for (const cell of cellsOf(sheet)) {
    const range = filledBy(cell)
    if (range) sources.push({ ref: cell.ref, range })
    if (cell.hasFormula) {
      yield cell
      continue
    }
    const at = sources.length > 0 ? cellPosition(cell.ref) : undefined
    if (!at) continue
    // Rows come in order, so areas that ended above fill no more cells.
    if (at.row !== row) sources = sources.filter((each) => each.range.bottom.row >= at.row)
    row = at.row
    const source = sources.find((each) => isInRange(each.range, at))
    if (source) yield { ...cell, filledFrom: source.ref }
  }
}

/** The range that a cell's formula fills. A shared formula names a range too, but there each cell has its own formula element. */
function filledBy({ inner = '', ref }: Cell): CellRange | undefined {
  const attributes = findFormula(inner)?.attributes ?? ''
  const cells = attribute(attributes, 'ref')
  return cells === undefined || cells === ref || attribute(attributes, 't') === 'shared' ? undefined : cellRange(cells)
}

/** The value of a cell; undefined if it has none. Looks up texts shared by all sheets. */
export function cellResultOf({ formula, type, value }: Cell, shared: readonly string[]): Result | undefined {
  const told = formula === undefined ? {} : { formula }
  switch (type) {
    case 'b':
    case 'e':
    case 'str':
      return { type, value: value ?? '', ...told }
    case 'inlineStr':
      return { type: 'str', value: value ?? '', ...told }
    case 's':
      return { type: 'str', value: shared[Number(value)] ?? '', ...told }
    default:
      // Some programs write an empty value for each formula.
      return value ? { type: 'n', value, ...told } : undefined
  }
}

/** The cell's element with its formula and another value, or none. */
export function withCachedValue({ attributes, inner = '', prefix }: Cell, result: Result | undefined): string {
  const type = result && result.type !== 'n' ? ` t="${result.type}"` : ''
  const value = result ? `<${prefix}v>${encodeXml(result.value)}</${prefix}v>` : ''
  const old = findValue(inner)
  const rest = old ? inner.slice(0, old.start) + inner.slice(old.end) : inner
  const at = findFormula(rest)?.end ?? rest.length
  return `<${prefix}c${attributes.replace(TYPE, '')}${type}>${rest.slice(0, at)}${value}${rest.slice(at)}</${prefix}c>`
}
