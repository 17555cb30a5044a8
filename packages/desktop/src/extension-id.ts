import { createHash } from 'node:crypto'

/** Returns the id that the browser gives an extension, which it derives from the manifest's public key or, without one, from the folder. */
export function extensionId(key: string | undefined, folder: string): string {
  const digest = createHash('sha256')
    .update(key === undefined ? folder : Buffer.from(key, 'base64'))
    .digest('hex')
  return Array.from(digest.slice(0, 32), (digit) => String.fromCharCode(97 + parseInt(digit, 16))).join('')
}
