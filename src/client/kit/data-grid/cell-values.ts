import type { GridRow } from './types.ts'

const { compare: compareTexts } = new Intl.Collator()

export type SortKey = { number: number; text: string }
export const sortKeyOf = (text: string): SortKey => ({ number: Number(text), text })

/** Numbers come before other texts. */
export function compareKeys(one: SortKey, other: SortKey): number {
  if (one.text === other.text) return 0
  const [isNumber, isOtherNumber] = [!Number.isNaN(one.number), !Number.isNaN(other.number)]
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  // Compare instead of subtracting, because the difference of two infinities is NaN.
  if (isNumber) return one.number < other.number ? -1 : Number(one.number > other.number)
  return compareTexts(one.text, other.text)
}

/** Compares two rows by one column. The table places blank cells itself. */
export const compareCells = (
  first: { getValue: (columnId: string) => unknown },
  second: { getValue: (columnId: string) => unknown },
  columnId: string,
): number => compareKeys(sortKeyOf(textOf(first.getValue(columnId))), sortKeyOf(textOf(second.getValue(columnId))))

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Whether a row holds the words in any of its cells. */
export function rowContains(words: string): (row: GridRow) => boolean {
  const pattern = new RegExp(RegExp.escape(words), 'i')
  return (row) => row.some((value) => value !== null && pattern.test(value))
}

const ALIGNED_BY_ROWS = 1000
/** An amount, possibly with a currency or a per cent sign. Anything else that starts with a zero is a code or a phone number. */
const AMOUNT = /^[-+−]?\p{Sc}? ?(?:0|[1-9][\d,]*|0?(?=\.))(?:[.,]\d+)?(?:e[-+]?\d+)?(?: ?(?:%|\p{Sc}))?$/iu

/** Aligns a column to the right if its first rows hold only amounts. */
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
