/*
 * Finds the columns of a table that contain amounts and returns a tree in which their cells are
 * aligned to the right. The given nodes aren't changed. Two weak maps, keyed by row object, keep
 * the kinds of cells and the aligned copies, so a row that stays the same object also gives the
 * same result while the table grows. Rows must therefore not be mutated after they have been read.
 */
import type { Element } from 'hast'
import { textOfNode } from '../pipeline/text-of.ts'

/**
 * Allows up to four letters as a unit: `12 kg` and `EUR 40` match, `3 rooms` doesn't.
 */
const AMOUNT = /^[\s()+\-−–~≈<>]*(?:\p{Sc}|[A-Z]{3})?\s*[+\-−]?\d[\d.,'’\s]*\s*(?:%|‰|°?\p{L}{0,4}|\p{Sc})?[\s)]*$/u

/**
 * Aligns columns of numbers to the right, so that their digits line up, unless the text sets an alignment. Rows of a growing table stay the
 * same while the alignment of its columns does.
 */
export function alignNumbers(table: Element): Element {
  const [head, ...body] = rowsOf(table)
  if (!head || !body.length) return table
  const columns = cellsOf(head).flatMap((cell, column) => {
    // Column 0 is left out, as it usually names the row.
    const kinds = column && cell.properties.align === undefined ? body.map((row) => cellKinds(row)[column]) : []
    // Empty cells don't count, but a single text cell rules out the column.
    return kinds.includes('amount') && !kinds.includes('text') ? [column] : []
  })
  if (!columns.length) return table
  const aligned = (part: Element): Element => ({
    ...part,
    children: part.children.map((child) => {
      if (child.type !== 'element') return child
      return child.tagName === 'tr' ? alignedRow(child, columns) : aligned(child)
    }),
  })
  return aligned(table)
}

const elementsIn = ({ children }: Element): Element[] => children.filter((child) => child.type === 'element')
const rowsOf = (part: Element): Element[] => elementsIn(part).flatMap((child) => (child.tagName === 'tr' ? child : rowsOf(child)))
const cellsOf = elementsIn

type CellKind = 'amount' | 'text' | 'empty'
const kindsOfRows = new WeakMap<Element, CellKind[]>()
function cellKinds(row: Element): CellKind[] {
  const known = kindsOfRows.get(row)
  if (known) return known
  const kinds = cellsOf(row).map((cell): CellKind => {
    const text = textOfNode(cell)
    if (!text.trim()) return 'empty'
    return AMOUNT.test(text) ? 'amount' : 'text'
  })
  kindsOfRows.set(row, kinds)
  return kinds
}

const alignedRows = new WeakMap<Element, { columns: string; row: Element }>()
function alignedRow(row: Element, columns: number[]): Element {
  const known = alignedRows.get(row)
  if (known?.columns === columns.join()) return known.row
  let column = -1
  const children = row.children.map((child) => {
    // The column only advances for elements, so text between cells doesn't shift it.
    if (child.type !== 'element' || !columns.includes(++column)) return child
    return { ...child, properties: { ...child.properties, align: 'right' } }
  })
  alignedRows.set(row, { columns: columns.join(), row: { ...row, children } })
  return alignedRows.get(row)!.row
}
