import { Fragment, Slice, type Node } from 'prosemirror-model'

/** The plain text for nodes that aren't letters. */
const WRITTEN: Readonly<Record<string, string | undefined>> = { hardBreak: '\n', tab: '\t' }

/**
 * What is selected of a Word file, without the words that an author has struck out. They are only there until somebody accepts that, so they
 * are copied only if nothing else is selected.
 */
export function selectedSlice(doc: Node, from: number, to: number): Slice {
  const slice = doc.slice(from, to)
  const content = withoutStruck(slice.content)
  const isEmpty = !content.textBetween(0, content.size, '', '\uFFFC').trim()
  return isEmpty ? slice : new Slice(content, slice.openStart, slice.openEnd)
}

const withoutStruck = ({ content }: Fragment): Fragment =>
  Fragment.from(
    content
      .filter(({ marks }) => !marks.some(({ type }) => type.name === 'deletion'))
      .map((node) => (node.isLeaf ? node : node.copy(withoutStruck(node.content)))),
  )

/** What is copied of a Word file as plain text: a paragraph or a table's row on each line, with tabs between cells. */
export function copiedText(doc: Node, from: number, to: number): string {
  const start = doc.resolve(from)
  const around = start.node(start.sharedDepth(to))
  return '\t'.repeat(cellsBefore(doc, from, to)) + textOf(around.copy(selectedSlice(doc, from, to).content))
}

/**
 * The number of cells to the left of a selection that begins within a table's row and goes on in the next. Without them, what is copied of
 * the first row would be in the wrong columns.
 */
export function cellsBefore(doc: Node, from: number, to: number): number {
  const start = doc.resolve(from)
  for (let depth = start.depth; depth > start.sharedDepth(to); depth--) {
    const row = start.node(depth)
    if (!isRow(row)) continue
    const before = row.children.slice(0, start.index(depth))
    return before.reduce((count, { attrs }) => count + (Number(attrs['colspan']) || 1), 0)
  }
  return 0
}

const isRow = ({ type }: Node) => type.spec.tableRole === 'row'

function textOf(node: Node): string {
  if (node.isText) return node.text ?? ''
  if (node.isLeaf) return WRITTEN[node.type.name] ?? ''
  if (isRow(node)) return node.children.map((cell) => textOf(cell).replace(/\s*\n\s*|\t/g, ' ')).join('\t')
  if (node.inlineContent) return node.children.map(textOf).join('')
  // Page breaks and the like aren't lines.
  return node.children
    .filter(({ isLeaf, isTextblock }) => isTextblock || !isLeaf)
    .map(textOf)
    .join('\n')
}
