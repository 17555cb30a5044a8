/** The letters a to p stand for the sixteen values of a hexadecimal digit. */
const EXTENSION_ID = /^[a-p]{32}$/
const FIRST_LETTER = 'a'.charCodeAt(0)

export const isExtensionId = (text: string): boolean => EXTENSION_ID.test(text)

/** The id that the browser gives an extension: the first 16 bytes of the SHA-256 of its developer's key. */
export const extensionIdOf = (bytes: Uint8Array): string =>
  Array.from(Buffer.from(bytes).toString('hex'), (digit) => String.fromCharCode(FIRST_LETTER + parseInt(digit, 16))).join('')

export const extensionOrigin = (id: string): string => `chrome-extension://${id}`
