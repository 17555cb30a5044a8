/** A mark alone on its line may still become anything: the next item of a list, a heading, a rule. */
const LONE_MARK = /^(?:[-*+_=#> \t]+|[ \t>]*(?:\d{1,9}[.)]|[-*+][ \t]+\[[ xX]?\]?)[ \t]*)$/
/** The definition of a link's address, which is invisible once its line is complete. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/
const DISPLAY_MATH = /^ {0,3}\${2,}[^$\n]*$/gm

/**
 * The part of a streaming block that will stay as it is parsed now. A formula is left out until it is complete. Otherwise it would flicker
 * between formula and text.
 */
export function withoutHalfWritten(source: string): string {
  const marks = source.includes('$$') ? Array.from(source.matchAll(DISPLAY_MATH), ({ index }) => index) : []
  if (marks.length % 2) return source.slice(0, marks.at(-1))
  const line = source.lastIndexOf('\n') + 1
  const written = source.slice(line)
  return LONE_MARK.test(written) || DEFINITION.test(written) ? source.slice(0, line) : source
}
