import type { ListingEntry } from '../../contracts.ts'

/**
 * For `memo` around what shows an entry. When a folder changes, all of its entries are new objects, but most of them have the same values.
 */
export function isSameRow<Props extends { entry: ListingEntry }>(before: Props, after: Props): boolean {
  return hasSameFields(before, after, (key) => key === 'entry') && hasSameFields(before.entry, after.entry)
}

function hasSameFields<Value extends object>(one: Value, other: Value, isLeftOut?: (key: string) => boolean): boolean {
  if (one === other) return true
  const keys = Object.keys(one) as (keyof Value & string)[]
  return keys.length === Object.keys(other).length && keys.every((key) => Object.is(one[key], other[key]) || isLeftOut?.(key))
}
