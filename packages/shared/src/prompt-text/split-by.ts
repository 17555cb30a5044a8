export type TextSegment = { kind: 'text'; text: string }

/**
 * Splits a line at a pattern's matches. If `read` returns nothing for a match, it stays in the text around it. The segments cover the whole
 * line in order, and none is empty.
 */
export function splitBy<Segment>(
  line: string,
  pattern: RegExp,
  read: (match: RegExpExecArray) => Segment | undefined,
): (Segment | TextSegment)[] {
  const segments: (Segment | TextSegment)[] = []
  let done = 0
  for (const match of line.matchAll(pattern)) {
    const segment = read(match)
    if (segment === undefined) continue
    if (match.index > done) segments.push({ kind: 'text', text: line.slice(done, match.index) })
    segments.push(segment)
    done = match.index + match[0].length
  }
  if (done < line.length) segments.push({ kind: 'text', text: line.slice(done) })
  return segments
}
