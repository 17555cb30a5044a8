import type { Node } from '@milkdown/kit/prose/model'
import type { EditorView } from '@milkdown/kit/prose/view'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { keepPlace, type KeptPlace } from '../kept-places.ts'
import { codeBlockAt, codeBlockFrom, type CodeBlock } from './code-block-at.ts'
import type { FenceRecord } from './fence-records.ts'
import { openSourcePopover } from './source-popover.ts'

const TITLES: Readonly<Record<string, string>> = { files: 'Files', message: 'Message' }

/** Edits the source of a fence that is drawn as a card. */
export function editFenceSource(
  { view }: { view: EditorView } | { view?: undefined },
  { language }: Pick<FenceRecord, 'language'>,
  element: Element,
  anchor: Element,
): void {
  const block = view && codeBlockAt(view, element)
  if (block) editBlockSource(view, block, anchor, TITLES[language] ?? 'Diagram')
}

/**
 * Lets the person edit a block's text, and writes it back to the same block, even if others have moved it meanwhile. If the block is gone,
 * the text goes into a new block and never into the one that has taken its place.
 */
function editBlockSource(view: EditorView, { node, pos }: CodeBlock, anchor: Element, title: string): void {
  const before = node.textContent
  const place = keepPlace(view, pos, pos + node.nodeSize)
  const save = (text: string) => {
    const kept = place.now()
    if (view.isDestroyed) return
    const block = (kept && codeBlockFrom(view, kept.from)) ?? sameBlock(view.state.doc, node)
    const { schema, tr } = view.state
    const content = text ? schema.text(text) : []
    if (!block) {
      const at = Math.min(pos, view.state.doc.content.size)
      const $at = view.state.doc.resolve(at)
      tr.insert($at.depth ? $at.after(1) : at, node.type.create(node.attrs, content))
      toast.info('Kept your version', { description: 'The block you edited was removed in the meantime, so yours was put back.' })
    } else {
      tr.replaceWith(block.pos + 1, block.pos + 1 + block.node.content.size, content)
      if (block.node.textContent !== before)
        toast.info('Kept your version', { description: 'The block you edited was changed in the meantime, so yours was kept.' })
    }
    view.dispatch(tr)
  }
  openSourcePopover(anchor, before, save, title, () => end(view, place))
}

/** Finds a block with the same text, in case the original was replaced as a whole. */
function sameBlock(doc: Node, wanted: Node): CodeBlock | undefined {
  let found: CodeBlock | undefined
  doc.descendants((node, pos) => {
    if (node.type === wanted.type && node.textContent === wanted.textContent) found ??= { node, pos }
    return !found && !node.isTextblock
  })
  return found
}

/** Edits the source of an inline element such as a formula, which is one of its attributes. Removes the element if the source is empty. */
export function editInlineSource(view: EditorView, pos: number, anchor: Element, title: string): void {
  const node = view.state.doc.nodeAt(pos)
  if (!node) return
  const place = keepPlace(view, pos, pos + node.nodeSize)
  const save = (text: string) => {
    const kept = place.now()
    if (view.isDestroyed) return
    const { doc, selection, tr } = view.state
    const next = text.trim() ? [node.type.create({ ...node.attrs, value: text }, null, node.marks)] : []
    const isThere = kept !== undefined && doc.nodeAt(kept.from)?.type === node.type
    view.dispatch(isThere ? tr.replaceWith(kept.from, kept.from + node.nodeSize, next) : tr.insert(selection.to, next))
    if (!isThere)
      toast.info('Kept your version', { description: 'What you edited was removed in the meantime, so yours was put at the cursor.' })
  }
  openSourcePopover(anchor, String(node.attrs.value), save, title, () => end(view, place))
}

/** Returns the focus to the text, unless the person has moved it elsewhere. */
function end(view: EditorView, place: KeptPlace): void {
  place.release()
  if (!view.isDestroyed && document.activeElement === document.body) view.focus()
}
