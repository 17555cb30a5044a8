const MAX_NAME_BYTES = 255

/** A name made of one that may have to be shortened to what disks allow. */
export function fittingName(given: string, nameOf: (given: string) => string): string {
  const letters = Array.from(given)
  for (;;) {
    const name = nameOf(letters.join(''))
    if (!letters.length || Buffer.byteLength(name) <= MAX_NAME_BYTES) return name
    letters.pop()
  }
}
