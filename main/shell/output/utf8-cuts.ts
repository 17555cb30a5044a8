const encoder = new TextEncoder()

/** The longest beginning of a text that takes at most `maxBytes` in UTF-8, without splitting a character. */
export function utf8Prefix(text: string, maxBytes: number): string {
  if (maxBytes <= 0) return ''
  // A character takes at most three bytes for each of its UTF-16 units.
  if (text.length * 3 <= maxBytes) return text
  const { read } = encoder.encodeInto(text, new Uint8Array(Math.min(maxBytes, text.length * 3)))
  return read === text.length ? text : text.slice(0, read)
}

/** The longest end of a text that takes at most `maxBytes` in UTF-8, without splitting a character. */
export function utf8Suffix(text: string, maxBytes: number): string {
  if (maxBytes <= 0) return ''
  if (text.length * 3 <= maxBytes) return text
  const bytes = Buffer.from(text)
  return bytes.length <= maxBytes ? text : bytes.toString('utf8', characterStart(bytes, bytes.length - maxBytes))
}

/** The first position at or after `from` where a character starts. */
export function characterStart(bytes: Uint8Array, from: number, end = bytes.length): number {
  let start = from
  while (start < end && (bytes[start] & 0xc0) === 0x80) start++
  return start
}
