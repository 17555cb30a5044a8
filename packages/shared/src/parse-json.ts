/**
 * `JSON.parse` for what is handed on. Some services number their things with more digits than JavaScript's numbers hold, and such a number
 * would come out as another: `longNumber` says what stands for it.
 */
export function parseJson(text: string, longNumber: (digits: string) => unknown): unknown {
  // Asking about each value takes its time, and most texts have no such number.
  if (!/\d{16}/.test(text)) return JSON.parse(text)
  const revive = (_key: string, value: unknown, { source = '' }: { source?: string } = {}) =>
    typeof value === 'number' && /^-?\d+$/.test(source) && !Number.isSafeInteger(value) && String(value) !== source
      ? longNumber(source)
      : value
  return JSON.parse(text, revive)
}
