import { TextDecoder } from '@exodus/bytes/encoding-browser.js'

/** The encoding that an answer's content type names. */
export const charsetOf = (contentType: string): string | undefined => /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1]

export function decoderFor(charset = 'utf-8') {
  try {
    return new TextDecoder(charset)
  } catch {
    // No encoding that browsers know: most pages are in this one.
    return new TextDecoder()
  }
}
