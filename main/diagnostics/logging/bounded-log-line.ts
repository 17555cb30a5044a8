const MAX_ENTRY_BYTES = 65_536
const TRUNCATED = ' [truncated]\n'

/** The text as one log entry, ending in a line feed and cut to the maximum length of an entry. */
export function boundedLogLine(text: string): string {
  const line = text.endsWith('\n') ? text : `${text}\n`
  if (Buffer.byteLength(line) <= MAX_ENTRY_BYTES) return line
  const bytes = Buffer.from(line)
  let end = MAX_ENTRY_BYTES - Buffer.byteLength(TRUNCATED)
  // Bytes of the form 10xxxxxx continue a character.
  while (end > 0 && (bytes[end] & 0xc0) === 0x80) end--
  return bytes.toString('utf8', 0, end) + TRUNCATED
}
