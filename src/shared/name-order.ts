const order = new Intl.Collator(undefined, { numeric: true })

/** Sorts names by the person's alphabet, and numbers in them by value. Never returns 0 for different names. */
export function compareNames(one: string, other: string): number {
  return order.compare(one, other) || (one < other ? -1 : Number(one > other))
}
