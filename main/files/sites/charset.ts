import { getBOMEncoding, TextDecoder } from '@exodus/bytes/encoding-browser.js'

/** The encoding that an answer's content type names. */
export const charsetOf = (contentType: string): string | undefined => /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1]

/** How far into a page its own word on its encoding is looked for. */
const HEAD_BYTES = 2048

/** The encoding of a page that came with the given one: its mark counts for more, and its own word where the answer names none. */
export const charsetOfPage = (bytes: Buffer, named: string | undefined): string | undefined =>
  getBOMEncoding(bytes) ?? named ?? /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, HEAD_BYTES))?.[1]

export function decoderFor(charset = 'utf-8') {
  try {
    return new TextDecoder(charset)
  } catch {
    // No encoding that browsers know: most pages are in this one.
    return new TextDecoder()
  }
}
