import { cellRange, isInRange, type CellRange } from './cell-references.ts'
import { attribute, decodeXml, elements, encodeXml } from './xml-text.ts'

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

const FORMULA = elements('f')
const VALUE = elements('v')
const TYPE = /\s+t\s*=\s*(?:"[^"]*"|'[^']*')/

export function* cellsOf(sheet: string): Generator<Cell> {
  for (const found of sheet.matchAll(elements('c', 'g'))) {
    const [written, prefix = '', attributes = '', inner] = found
    const ref = attribute(attributes, 'r')
    if (ref === undefined) continue
    const formula = inner === undefined ? null : FORMULA.exec(inner)
    const value = inner === undefined ? undefined : VALUE.exec(inner)?.[3]
    const type = attribute(attributes, 't')
    yield {
      ref,
      prefix,
      attributes,
      ...(inner !== undefined && { inner }),
      start: found.index,
      end: found.index + written.length,
      hasFormula: formula !== null,
      ...(formula?.[3] && { formula: decodeXml(formula[3]) }),
      ...(type !== undefined && { type }),
      ...(value !== undefined && { value: decodeXml(value) }),
    }
  }
}

/** The cells that hold a formula, and those that another cell's formula fills. */
export function* computedCells(sheet: string): Generator<Cell> {
  const sources: { ref: string; range: CellRange }[] = []
  for (const cell of cellsOf(sheet)) {
    const range = filledBy(cell)
    if (range) sources.push({ ref: cell.ref, range })
    const source = cell.hasFormula ? undefined : sources.find((each) => isInRange(each.range, cell.ref))
    if (cell.hasFormula) yield cell
    else if (source) yield { ...cell, filledFrom: source.ref }
  }
}

/** A formula that cells share names them too, but each of them has a formula element of its own. */
function filledBy({ inner = '', ref }: Cell): CellRange | undefined {
  const attributes = FORMULA.exec(inner)?.[2] ?? ''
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
      return value === undefined ? undefined : { type: 'n', value, ...told }
  }
}

/** The cell's element with another value beside its formula, or with none. */
export function withCachedValue({ attributes, inner = '', prefix }: Cell, result: Result | undefined): string {
  const type = result && result.type !== 'n' ? ` t="${result.type}"` : ''
  const value = result ? `<${prefix}v>${encodeXml(result.value)}</${prefix}v>` : ''
  const rest = inner.replace(VALUE, '')
  const formula = FORMULA.exec(rest)
  const at = formula ? formula.index + formula[0].length : rest.length
  return `<${prefix}c${attributes.replace(TYPE, '')}${type}>${rest.slice(0, at)}${value}${rest.slice(at)}</${prefix}c>`
}
