import type { Node } from '@milkdown/kit/prose/model'
import type { EditorView } from '@milkdown/kit/prose/view'

export interface CodeBlock {
  pos: number
  node: Node
}

export function codeBlockAt(view: EditorView, element: Element): CodeBlock | undefined {
  if (!view.dom.contains(element)) return undefined
  const at = view.posAtDOM(element, 0)
  if (at < 0 || at > view.state.doc.content.size) return undefined
  const place = view.state.doc.resolve(at)
  for (let depth = place.depth; depth > 0; depth--)
    if (place.node(depth).type.name === 'code_block') return { pos: place.before(depth), node: place.node(depth) }
  return codeBlockFrom(view, at - 1) ?? codeBlockFrom(view, at)
}

export function codeBlockFrom({ state: { doc } }: EditorView, pos: number): CodeBlock | undefined {
  const node = pos >= 0 && pos <= doc.content.size ? doc.nodeAt(pos) : null
  return node?.type.name === 'code_block' ? { pos, node } : undefined
}
