const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** Returns the same numbers and ids for the same seed. Ids increase in the order in which they are made. */
export function createSeeded(seed: number) {
  let state = seed
  let made = 0
  function below(limit: number): number {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit
  }
  const digits = (value: number, length: number) =>
    Array.from({ length }, (_, index) => LETTERS[Math.floor(value / 32 ** (length - 1 - index)) % 32]).join('')
  return {
    below,
    pick: <Value>(values: readonly Value[]): Value => values[below(values.length)],
    id: (prefix: string, at: Date): string => `${prefix}${digits(at.getTime(), 10)}${digits(made++, 8)}${digits(below(2 ** 30), 8)}`,
  }
}
export type Seeded = ReturnType<typeof createSeeded>
