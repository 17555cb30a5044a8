/** The encoding named in an answer's content type. */
export const charsetOf = (contentType: string): string | undefined => /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1]

/** How far into a page to look for its own statement of its encoding. */
const HEAD_BYTES = 2048

/** The text of a page. Its encoding is given by a byte order mark, or else by the answer (`named`), or else by the page itself. */
export async function textOfPage(bytes: Buffer, named: string | undefined): Promise<string> {
  const { getBOMEncoding, TextDecoder } = await import('@exodus/bytes/encoding-browser.js')
  const charset =
    getBOMEncoding(bytes) ?? named ?? /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, HEAD_BYTES))?.[1]
  const decoderFor = (name: string | undefined) => {
    try {
      return new TextDecoder(name)
    } catch {
      // Browsers don't know this encoding. Most pages use UTF-8.
      return new TextDecoder()
    }
  }
  return decoderFor(charset).decode(bytes)
}
