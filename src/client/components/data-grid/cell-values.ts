import type { GridRow } from './types.ts'

const { compare: compareTexts } = new Intl.Collator()

/** The two rows' order by one column. Numbers come before other texts; blank cells are placed by the table and never asked about. */
export function compareCells(
  first: { getValue: (columnId: string) => unknown },
  second: { getValue: (columnId: string) => unknown },
  columnId: string,
): number {
  const one = textOf(first.getValue(columnId))
  const other = textOf(second.getValue(columnId))
  if (one === other) return 0
  const [number, otherNumber] = [Number(one), Number(other)]
  const [isNumber, isOtherNumber] = [!Number.isNaN(number), !Number.isNaN(otherNumber)]
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  // Two infinities have no difference.
  if (isNumber) return number < otherNumber ? -1 : Number(number > otherNumber)
  return compareTexts(one, other)
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

const ALIGNED_BY_ROWS = 1000
/** An amount, perhaps with its currency or per cent. What begins with another nought is a code or a telephone number. */
const AMOUNT = /^[-+−]?\p{Sc}? ?(?:0|[1-9][\d,]*|0?(?=\.))(?:[.,]\d+)?(?:e[-+]?\d+)?(?: ?(?:%|\p{Sc}))?$/iu

/** Right for a column whose first rows hold nothing but amounts. */
export function inferAlignment({ index, rows }: { index: number; rows: readonly GridRow[] }): 'left' | 'right' {
  let hasAmount = false
  for (const row of rows.slice(0, ALIGNED_BY_ROWS)) {
    const value = row[index]?.trim()
    if (!value) continue
    if (!AMOUNT.test(value)) return 'left'
    hasAmount = true
  }
  return hasAmount ? 'right' : 'left'
}
