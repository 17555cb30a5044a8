import { isUtf8 } from 'node:buffer'

// On Linux, a name can be any bytes. Node.js replaces those that are no text, and the result leads nowhere, so a program could hide there what
// the app has to look at. Paths for judging keep each such byte as half of a surrogate pair, which no text contains.

const [FIRST, KEPT] = [0xdc00, /([\udc80-\udcff])/u]

/** What to pass to `node:fs` for a path that may have such names. */
export const inBytes = (place: string): string | Buffer =>
  place.isWellFormed()
    ? place
    : Buffer.concat(place.split(KEPT).map((part) => (KEPT.test(part) ? Buffer.of(part.charCodeAt(0) - FIRST) : Buffer.from(part))))

/** The path or name that `node:fs` has given as bytes. */
export const fromBytes = (place: Buffer): string =>
  place
    .toString('latin1')
    .split('/')
    .map((name) => {
      const bytes = Buffer.from(name, 'latin1')
      return isUtf8(bytes) ? bytes.toString() : name.replace(/[\x80-\xff]/g, (byte) => String.fromCharCode(FIRST + byte.charCodeAt(0)))
    })
    .join('/')

/** A path with one character for each of its bytes. */
export const asBytes = (place: string | Buffer): string => Buffer.from(place as string).toString('latin1')
