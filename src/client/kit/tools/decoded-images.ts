const decodes = new Map<string, Promise<void>>()
const decoded = new Set<string>()

/**
 * Resolves once the image can be painted in full, or has failed. Otherwise a slow image would appear strip by strip. Never rejects, and
 * loads each address only once.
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

/** Whether there is nothing left to wait for. Also true if the image failed. */
export const isImageDecoded = (src: string): boolean => decoded.has(src)
