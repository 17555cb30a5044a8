import type { Nodes, Root } from 'mdast'

/** The parser repeatedly goes back over everything that it has read, so a long text takes twice as long as its parts. */
const PIECE = 20_000
/** Definitions apply to the whole text, and these HTML elements continue across blank lines and headings. */
const REACHES_FAR = /\]:|<(?:[!?]|pre|script|style|textarea)/i
const HEADING = /^#{1,6}[ \t]/
const FENCE = /^(`{3,}|~{3,})(.*)$/
/** A fence in a list or quote, or a formula. The line alone doesn't tell where such a block ends. */
const OTHER_FENCE = /^[ \t>]*(?:[-*+][ \t]+|\d{1,9}[.)][ \t]+)*(?:`{3,}|~{3,}|\$\$)/

/** Parses a text with `read`. A long text is split at headings. */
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

/** Splits a text before headings that follow a blank line, aren't indented and aren't in code. */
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
