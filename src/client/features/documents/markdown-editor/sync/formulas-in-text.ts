import type { RootContent } from 'mdast'
import { FORMULA_IN_TEXT } from '../../../../common/markdown/pipeline/plain-formulas.ts'

/**
 * Writes formulas between single dollars exactly as they are in the document, because they are read so. Other words that would be read as
 * a formula get a backslash before their first dollar.
 */
export function withFormulas(words: RootContent[], isInTable = false): RootContent[] {
  const line = words.map(lettersOf).join('')
  if (!/\$[^]*\$/.test(line)) return words
  let at = 0
  const write = (nodes: readonly RootContent[]): RootContent[] =>
    nodes.flatMap((node) => {
      const end = at + lettersOf(node).length
      const written = node.type === 'text' ? writeText(node.value) : [inside(node)]
      at = end
      return written
    })
  const inside = (node: RootContent): RootContent => {
    if (!('children' in node)) return node
    at++
    return { ...node, children: write(node.children) } as RootContent
  }
  const writeText = (text: string): RootContent[] => {
    const parts: RootContent[] = []
    let from = 0
    for (let dollar = text.indexOf('$'); dollar >= 0; dollar = text.indexOf('$', Math.max(from, dollar + 1))) {
      FORMULA_IN_TEXT.lastIndex = at + dollar
      const formula = line[at + dollar - 1] === '$' ? undefined : FORMULA_IN_TEXT.exec(line)?.[0]
      if (!formula) continue
      const isWhole = dollar + formula.length <= text.length && !(isInTable && BARE_PIPE.test(formula))
      parts.push({ type: 'text', value: text.slice(from, dollar) })
      parts.push(isWhole ? { type: 'html', value: formula } : { type: 'escape', value: '$' })
      from = dollar + (isWhole ? formula.length : 1)
    }
    parts.push({ type: 'text', value: text.slice(from) })
    return parts.filter((part) => part.type !== 'text' || part.value)
  }
  return write(words)
}

/** A pipe that would end the table's cell. */
const BARE_PIPE = /^(?:\\[^]|[^\\|])*\|/

/** About what a node looks like in the file. */
function lettersOf(node: RootContent): string {
  if (node.type === 'text') return node.value
  const end = 'url' in node ? `(${node.url})` : '*'
  return `*${'children' in node ? node.children.map(lettersOf).join('') : 'value' in node ? node.value : ''}${end}`
}
