import type { Node } from '@milkdown/kit/prose/model'
import { isHistoryTransaction } from '@milkdown/kit/prose/history'
import { Plugin } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'

/**
 * White space at the start of a line means nothing in Markdown and isn't in the file, so it goes from the page, too, once the caret leaves
 * its block. While somebody writes there, nothing moves.
 */
export const bareLineStarts = $prose(
  () =>
    new Plugin({
      appendTransaction(transactions, { selection: { $head } }, { doc, selection, tr }) {
        if (!$head.depth || !$head.parent.isTextblock || transactions.some(isHistoryTransaction)) return null
        const left = transactions.reduce((pos, { mapping }) => mapping.map(pos, -1), $head.before())
        const block = doc.nodeAt(left)
        const isLeft = selection.$head.depth === 0 || selection.$head.before() !== left
        if (!isLeft || !block?.isTextblock || block.type.spec.code) return null
        for (const { from, to } of blankStarts(block).toReversed()) tr.delete(left + 1 + from, left + 1 + to)
        return tr.docChanged ? tr.setMeta('addToHistory', false) : null
      },
    }),
)

function blankStarts(block: Node): { from: number; to: number }[] {
  const found: { from: number; to: number }[] = []
  block.forEach((node, from, index) => {
    const isStart = !index || block.child(index - 1).type.name === 'hardbreak'
    const [blank] = (isStart && !node.marks.some(({ type }) => type.spec.code) && /^[ \t]+/.exec(node.text ?? '')) || ['']
    if (blank) found.push({ from, to: from + blank.length })
  })
  return found
}
