export type TextSegment = { kind: 'text'; text: string }

/**
 * Parts a line at a pattern's matches. A match that `read` makes nothing of stays in the words around
 * it. The segments cover the line in order and none is empty.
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
