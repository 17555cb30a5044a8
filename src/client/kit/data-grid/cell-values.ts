import { cellFinder } from '../find/cell-finder.ts'
import type { GridRow } from './types.ts'

const { compare: compareTexts } = new Intl.Collator()

export type SortKey = { number: number; text: string }
type ReadNumber = (text: string) => number
export const sortKeyOf = (text: string, readNumber: ReadNumber): SortKey => ({ number: readNumber(text), text })

/** Only a decimal comma is followed by something else than three digits. */
const SURELY_COMMA = /^[-+]?(?:\d+|\d{1,3}(?:\.\d{3})+),(?:\d{1,2}|\d{4,})$/
const WITH_COMMA = /^[-+]?(?:\d+|\d{1,3}(?:\.\d{3})+)(?:,\d+)?$/
const WITH_POINT = /^[-+]?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/

/** Returns how to read a column's numbers. Whether "1.200" means a thousand or one depends on the others: "9,50" has a decimal comma. */
export function numberReader({ index, rows }: { index: number; rows: readonly GridRow[] }): ReadNumber {
  if (rows.slice(0, SAMPLE_ROWS).some((row) => SURELY_COMMA.test(row[index] ?? '')))
    return (text) => Number(WITH_COMMA.test(text) ? text.replaceAll('.', '').replace(',', '.') : text)
  return (text) => Number(WITH_POINT.test(text) ? text.replaceAll(',', '') : text)
}

/** Numbers come before other texts. */
export function compareKeys(one: SortKey, other: SortKey): number {
  if (one.text === other.text) return 0
  const [isNumber, isOtherNumber] = [!Number.isNaN(one.number), !Number.isNaN(other.number)]
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  // Compare instead of subtracting, because the difference of two infinities is NaN.
  if (isNumber) return one.number < other.number ? -1 : Number(one.number > other.number)
  return compareTexts(one.text, other.text)
}

type Cells = { getValue: (columnId: string) => unknown }

/** Returns how to compare two rows by one column. The table places blank cells itself. */
export const compareCells =
  (readNumber: ReadNumber) =>
  (first: Cells, second: Cells, columnId: string): number => {
    const [one, other] = [first, second].map((row) => sortKeyOf(textOf(row.getValue(columnId)), readNumber))
    return compareKeys(one, other)
  }

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Whether a row holds the words in any of its cells. */
export function rowContains(words: string): (row: GridRow) => boolean {
  const holds = cellFinder(words)
  return (row) => row.some((value) => value !== null && holds(value))
}

/** So many rows tell what a column holds. */
const SAMPLE_ROWS = 1000
/** An amount, possibly with a currency or a per cent sign. Anything else that starts with a zero is a code or a phone number. */
const AMOUNT = /^[-+−]?\p{Sc}? ?(?:[1-9]\d{0,2}(?:\.\d{3})+,\d+|(?:0|[1-9][\d,]*|0?(?=\.))(?:[.,]\d+)?)(?:e[-+]?\d+)?(?: ?(?:%|\p{Sc}))?$/iu

/** Aligns a column to the right if its first rows hold only amounts. */
export function inferAlignment({ index, rows }: { index: number; rows: readonly GridRow[] }): 'left' | 'right' {
  let hasAmount = false
  for (const row of rows.slice(0, SAMPLE_ROWS)) {
    const value = row[index]?.trim()
    if (!value) continue
    if (!AMOUNT.test(value)) return 'left'
    hasAmount = true
  }
  return hasAmount ? 'right' : 'left'
}
