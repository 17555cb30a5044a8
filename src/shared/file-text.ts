/*
 * Hands the imported TextDecoder to the text functions re-exported here, once at load.
 */
import { TextDecoder } from '@exodus/bytes/encoding-browser.js'
import { decodeWith } from './text-encodings.ts'

decodeWith(TextDecoder)

export { decodeFileText, encodeFileText, isSaveableEncoding, textToShow } from './text-encodings.ts'
