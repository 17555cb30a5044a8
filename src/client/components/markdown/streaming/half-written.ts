/** A mark alone on its line may still become anything: the next item of a list, a heading, a rule. */
const LONE_MARK = /^(?:[-*+_=#> \t]+|[ \t>]*(?:\d{1,9}[.)]|[-*+][ \t]+\[[ xX]?\]?)[ \t]*)$/
/** Where a link leads that is named elsewhere in the text: it draws nothing once its line is whole. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/
const DISPLAY_MATH = /^ {0,3}\${2,}[^$\n]*$/gm

/**
 * As much of a block that still arrives as will be drawn the way it reads now. A formula waits for its end: in between it would be
 * by turns a formula and the text of one.
 */
export function withoutHalfWritten(source: string): string {
  const marks = source.includes('$$') ? Array.from(source.matchAll(DISPLAY_MATH), ({ index }) => index) : []
  if (marks.length % 2) return source.slice(0, marks.at(-1))
  const line = source.lastIndexOf('\n') + 1
  const written = source.slice(line)
  return LONE_MARK.test(written) || DEFINITION.test(written) ? source.slice(0, line) : source
}
