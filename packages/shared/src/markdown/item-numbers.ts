import type { ListItem } from 'mdast'

declare module 'mdast' {
  interface ListItem {
    /** The number that is written before the item. */
    number?: number | null
  }
}

/** Some people write the same first number everywhere, and leave the counting to the reader. In any other list, each number is meant. */
export const leavesCounting = (first: number, second: number | undefined): boolean => first < 2 && second === first

/** How far the items of a list have their numbers. */
export type Numbered = { count: number; first: number; isCounted: boolean }

/** Gives the items of a numbered list the numbers that are shown. If they come in parts, pass what the part before has returned. */
export function numberItems(items: readonly ListItem[], before?: Numbered): Numbered | undefined {
  let numbered = before
  for (const item of items) {
    if (typeof item.number !== 'number') continue
    const { count, first, isCounted } = numbered ?? { count: 0, first: item.number, isCounted: false }
    numbered = { count: count + 1, first, isCounted: count === 1 ? leavesCounting(first, item.number) : isCounted }
    item.data = { ...item.data, hProperties: { value: String(numbered.isCounted ? first + count : item.number) } }
  }
  return numbered
}

/** The space before the items of a list, or undefined if the usual one has room for its numbers. */
export function listIndent(numbers: readonly number[]): string | undefined {
  const digits = numbers.reduce((most, number) => Math.max(most, String(number).length), 1)
  return digits > 1 ? `calc(0.85em + ${digits}ch)` : undefined
}
