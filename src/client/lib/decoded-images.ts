const decodes = new Map<string, Promise<void>>()
const decoded = new Set<string>()

/**
 * Settles once the image can be painted whole, or will never be: a slow one would else show band by band. It never rejects, and each
 * address is fetched once.
 */
export function decodeImage(src: string): Promise<void> {
  const known = decodes.get(src)
  if (known) return known
  const image = new Image()
  const settled = () => void decoded.add(src)
  if (typeof image.decode !== 'function') settled()
  else image.src = src
  const decode = decoded.has(src) ? Promise.resolve() : image.decode().then(settled, settled)
  decodes.set(src, decode)
  return decode
}

/** Whether nothing is left to wait for, also where the image failed. */
export const isImageDecoded = (src: string): boolean => decoded.has(src)
