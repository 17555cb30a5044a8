const READ_CHARS = 200_000
const WIDEST = 8

/** What a text is indented with: a tab, or a number of spaces. */
export function detectIndent(text: string): '\t' | number {
  let [tabs, spaces, smallest] = [0, 0, Infinity]
  for (const [, run] of text.slice(0, READ_CHARS).matchAll(/^([ \t]+)\S/gm)) {
    if (run.startsWith('\t')) tabs++
    else spaces++
    // A single space only continues a comment or a list.
    if (!run.startsWith('\t') && run.length >= 2) smallest = Math.min(smallest, run.length)
  }
  if (tabs > spaces) return '\t'
  return smallest === Infinity ? 2 : Math.min(smallest, WIDEST)
}
