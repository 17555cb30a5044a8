import type { Nodes, Root } from 'mdast'

/** The parser goes back and forth over all that it has read so far, and takes twice as long for a long text as for its parts. */
const PIECE = 20_000
/** A definition counts for the whole text, and this HTML goes on until its own end, over blank lines and headings. */
const REACHES_FAR = /\]:|<(?:[!?]|pre|script|style|textarea)/i
const HEADING = /^#{1,6}[ \t]/
const FENCE = /^(`{3,}|~{3,})(.*)$/
/** A fence in a list or a quote, or a formula: what ends it is not told by its line alone. */
const OTHER_FENCE = /^[ \t>]*(?:[-*+][ \t]+|\d{1,9}[.)][ \t]+)*(?:`{3,}|~{3,}|\$\$)/

/** The tree that `read` gives for a text, which is read from one heading to another if it is long. */
export function readInPieces(text: string, read: (text: string) => Root): Root {
  const pieces = text.length > 2 * PIECE && !REACHES_FAR.test(text) ? piecesOf(text) : [text]
  const [tree, ...others] = pieces.map(read)
  let offset = pieces[0].length
  let line = lineBreaksIn(pieces[0])
  for (const [index, other] of others.entries()) {
    for (const node of other.children) move(node, offset, line)
    for (const node of other.children) tree.children.push(node)
    offset += pieces[index + 1].length
    line += lineBreaksIn(pieces[index + 1])
  }
  const end = others.at(-1)?.position?.end
  if (tree.position && end) tree.position.end = { column: end.column, line: line + 1, offset }
  return tree
}

const lineBreaksIn = (text: string) => text.match(/\r\n?|\n/g)?.length ?? 0

/** Every piece but the first begins with a heading that stands at the margin after a blank line, outside of all code. */
function piecesOf(text: string): string[] {
  const pieces: string[] = []
  let from = 0
  let at = 0
  let isAfterBlank = false
  let open = ''
  for (const line of text.split('\n')) {
    const [, marks, rest] = FENCE.exec(line) ?? []
    if (marks) {
      if (!open) open = marks.startsWith('`') && rest.includes('`') ? '' : marks
      else if (marks.startsWith(open) && !rest.trim()) open = ''
    } else if (OTHER_FENCE.test(line)) break
    else if (!open && isAfterBlank && at - from > PIECE && HEADING.test(line)) {
      pieces.push(text.slice(from, at))
      from = at
    }
    isAfterBlank = !line.trim()
    at += line.length + 1
  }
  return [...pieces, text.slice(from)]
}

function move(top: Nodes, offset: number, line: number) {
  const waiting = [top]
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (node.position)
      for (const place of [node.position.start, node.position.end]) {
        place.offset = (place.offset ?? 0) + offset
        place.line += line
      }
    if ('children' in node) for (const child of node.children) waiting.push(child)
  }
}
