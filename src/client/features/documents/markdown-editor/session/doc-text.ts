import type { Node } from '@milkdown/kit/prose/model'

/** The text of a range, with line breaks between blocks and a space for everything that isn't text. */
export const textBetweenPositions = (doc: Node, from: number, to: number): string => doc.textBetween(from, to, '\n', ' ')

/** The text of a whole document, and a function that converts an offset in it to a position in the document. */
export function documentText(doc: Node): { text: string; positionOf: (offset: number) => number } {
  const starts: { offset: number; position: number }[] = []
  let text = ''
  let isFirst = true
  doc.descendants((node, position) => {
    const words = node.isText ? (node.text ?? '') : node.isLeaf ? ' ' : ''
    // As in `textBetweenPositions`, an empty block counts as a line, and a block that only contains others doesn't.
    if (node.isBlock && ((node.isLeaf && words) || node.isTextblock)) {
      if (!isFirst) text += '\n'
      isFirst = false
      if (node.isTextblock) starts.push({ offset: text.length, position: position + 1 })
    }
    if (!words) return
    starts.push({ offset: text.length, position })
    text += words
  })
  return {
    text,
    positionOf(offset) {
      let [low, high] = [0, starts.length]
      while (low < high) {
        const middle = (low + high) >> 1
        if (starts[middle].offset <= offset) low = middle + 1
        else high = middle
      }
      const start = starts[low - 1]
      return start ? start.position + offset - start.offset : 0
    },
  }
}
