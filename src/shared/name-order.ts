const order = new Intl.Collator(undefined, { numeric: true })

/** The order in which the app lists names: the person's alphabet, with numbers by their value. Names that differ never tie. */
export function compareNames(one: string, other: string): number {
  return order.compare(one, other) || (one < other ? -1 : Number(one > other))
}
