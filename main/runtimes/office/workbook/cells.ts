import { cellPosition, cellRange, isInRange, type CellRange } from './cell-references.ts'
import { attribute, decodeXml, elementFinder, elementsIn, encodeXml } from './xml-text.ts'

/** A cell as it stands in the text of its sheet. */
export type Cell = {
  ref: string
  /** Of the element's namespace, with its colon. */
  prefix: string
  attributes: string
  inner?: string
  start: number
  end: number
  /** True for a cell that shares the formula of another, too. */
  hasFormula: boolean
  formula?: string
  /** The cell whose formula fills this one as well: an array's, a data table's. */
  filledFrom?: string
  type?: string
  value?: string
}

/** What a formula came to: a number, a truth value, an error or a text. */
export type Result = { type: 'b' | 'e' | 'n' | 'str'; value: string; formula?: string }

const findCell = elementFinder('c')
const findFormula = elementFinder('f')
const findValue = elementFinder('v')
const TYPE = /(?<!\s)\s+t\s*=\s*(?:"[^"]*"|'[^']*')/

export function* cellsOf(sheet: string): Generator<Cell> {
  for (const { attributes, end, inner, prefix, start } of elementsIn(sheet, findCell)) {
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

/** The cells that hold a formula, and those that another cell's formula fills. */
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
    // Rows come in their order: what ended above fills no more cells.
    if (at.row !== row) sources = sources.filter((each) => each.range.bottom.row >= at.row)
    row = at.row
    const source = sources.find((each) => isInRange(each.range, at))
    if (source) yield { ...cell, filledFrom: source.ref }
  }
}

/** A formula that cells share names them too, but each of them has a formula element of its own. */
function filledBy({ inner = '', ref }: Cell): CellRange | undefined {
  const attributes = findFormula(inner)?.attributes ?? ''
  const cells = attribute(attributes, 'ref')
  return cells === undefined || cells === ref || attribute(attributes, 't') === 'shared' ? undefined : cellRange(cells)
}

/** What a cell holds, or nothing where it holds no value. Texts that all sheets share are looked up. */
export function resultOf({ formula, type, value }: Cell, shared: readonly string[]): Result | undefined {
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
      // Some programs write an empty value beside each formula.
      return value ? { type: 'n', value, ...told } : undefined
  }
}

/** The cell's element with another value beside its formula, or with none. */
export function withCachedValue({ attributes, inner = '', prefix }: Cell, result: Result | undefined): string {
  const type = result && result.type !== 'n' ? ` t="${result.type}"` : ''
  const value = result ? `<${prefix}v>${encodeXml(result.value)}</${prefix}v>` : ''
  const old = findValue(inner)
  const rest = old ? inner.slice(0, old.start) + inner.slice(old.end) : inner
  const at = findFormula(rest)?.end ?? rest.length
  return `<${prefix}c${attributes.replace(TYPE, '')}${type}>${rest.slice(0, at)}${value}${rest.slice(at)}</${prefix}c>`
}
