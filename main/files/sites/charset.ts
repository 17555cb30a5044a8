/** The encoding that an answer's content type names. */
export const charsetOf = (contentType: string): string | undefined => /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1]

/** How far into a page its own word on its encoding is looked for. */
const HEAD_BYTES = 2048

/** The text of a page that came with the given encoding: its mark counts for more, and its own word where the answer names none. */
export async function textOfPage(bytes: Buffer, named: string | undefined): Promise<string> {
  const { getBOMEncoding, TextDecoder } = await import('@exodus/bytes/encoding-browser.js')
  const charset =
    getBOMEncoding(bytes) ?? named ?? /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, HEAD_BYTES))?.[1]
  const decoder = () => {
    try {
      return new TextDecoder(charset)
    } catch {
      // No encoding that browsers know: most pages are in this one.
      return new TextDecoder()
    }
  }
  return decoder().decode(bytes)
}
