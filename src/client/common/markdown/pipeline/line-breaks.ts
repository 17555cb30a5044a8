/*
 * Splits the children of a paragraph or heading into lines at the newlines in their text, then
 * joins the lines with break nodes. Nodes with children of their own are split in the same way
 * inside themselves. Nodes that change are copied, so the given tree stays as it was.
 */
import type { Break, Heading, Paragraph, PhrasingContent } from 'mdast'

/** Gives a paragraph a line break wherever its source has one, except between pictures, which stand side by side. */
export function withLineBreaks<Node extends Heading | Paragraph>(node: Node): Node {
  return { ...node, children: broken(node.children) }
}

function broken(nodes: readonly PhrasingContent[]): PhrasingContent[] {
  const lines: PhrasingContent[][] = [[]]
  for (const node of nodes) {
    if (node.type === 'text') {
      const [first, ...more] = node.value.split('\n')
      if (first) lines.at(-1)!.push({ ...node, value: first })
      // An empty value still opens a line for the next node: after `Anna\n`, a bold word lands on
      // the second line.
      for (const value of more) lines.push(value ? [{ ...node, value }] : [])
    } else lines.at(-1)!.push('children' in node ? ({ ...node, children: broken(node.children) } as PhrasingContent) : node)
  }
  return lines.flatMap((line, index) => {
    if (index === 0) return line
    const before = lines[index - 1]
    // A `<br>` in the source already breaks the line, and a second break would add an empty one.
    const isBroken = endsWithBreak(before) || (holdsOnlyPictures(before) && holdsOnlyPictures(line))
    return [isBroken ? { type: 'text' as const, value: '\n' } : LINE_BREAK, ...line]
  })
}

const LINE_BREAK: Break = { type: 'break' }
const endsWithBreak = (line: readonly PhrasingContent[]) => {
  const last = line.at(-1)
  return last?.type === 'html' && /^<br\b/i.test(last.value)
}
/**
 * `every` accepts an empty array, so the length check keeps empty lines from counting as pictures.
 */
const holdsOnlyPictures = (line: readonly PhrasingContent[]) => line.length > 0 && line.every(isPicture)

function isPicture(node: PhrasingContent): boolean {
  if ('children' in node) return node.children.every(isPicture)
  if (node.type === 'text') return !node.value.trim()
  return node.type === 'image' || node.type === 'imageReference' || node.type === 'html' || node.type === 'break'
}
