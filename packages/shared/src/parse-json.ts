/**
 * `JSON.parse` for data that is passed on. Some services use ids with more digits than JavaScript's numbers can hold, which would silently
 * change them. `longNumber` decides what replaces such a number.
 */
export function parseJson(text: string, longNumber: (digits: string) => unknown): unknown {
  // Checking each value takes time, and most texts have no such number.
  if (!/\d{16}/.test(text)) return JSON.parse(text)
  const revive = (_key: string, value: unknown, { source = '' }: { source?: string } = {}) =>
    typeof value === 'number' && /^-?\d+$/.test(source) && !Number.isSafeInteger(value) && String(value) !== source
      ? longNumber(source)
      : value
  return JSON.parse(text, revive)
}
