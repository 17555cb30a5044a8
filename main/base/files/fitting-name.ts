const MAX_NAME_BYTES = 255

/** Returns a name that contains `given`, which is shortened if the name is too long for disks. */
export function fittingName(given: string, nameOf: (given: string) => string): string {
  const letters = Array.from(given)
  for (;;) {
    const name = nameOf(letters.join(''))
    if (!letters.length || Buffer.byteLength(name) <= MAX_NAME_BYTES) return name
    letters.pop()
  }
}
