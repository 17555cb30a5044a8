/** Whether one version is newer than another. Always false if either isn't a valid version. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map(partsOf)
  if (!one || !other) return false
  const place = one.numbers.findIndex((number, index) => number !== other.numbers[index])
  if (place >= 0) return one.numbers[place] > other.numbers[place]
  // A version is newer than its own previews.
  if (!one.preview || !other.preview) return !one.preview && other.preview !== undefined
  return comparePreviews(one.preview, other.preview) > 0
}

export const isVersion = (text: string): boolean => VERSION.test(text)

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\dA-Za-z-]+(?:\.[\dA-Za-z-]+)*))?(?:\+[\dA-Za-z.-]+)?$/

function partsOf(version: string) {
  const read = VERSION.exec(version)
  return read ? { numbers: read.slice(1, 4).map(Number), preview: read[4]?.split('.') } : undefined
}

/** Numbers are compared by value and come before words. */
function comparePreviews(one: readonly string[], other: readonly string[]): number {
  const place = one.findIndex((part, index) => part !== other[index])
  if (place < 0) return one.length - other.length
  const [a, b] = [one[place], other[place]]
  if (b === undefined) return 1
  const [isNumber, isOtherNumber] = [a, b].map((part) => /^\d+$/.test(part))
  if (isNumber && isOtherNumber) return Number(a) - Number(b)
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  return a < b ? -1 : 1
}
