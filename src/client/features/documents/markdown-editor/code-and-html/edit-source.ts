import type { Node } from '@milkdown/kit/prose/model'
import type { Transaction } from '@milkdown/kit/prose/state'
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
  const write = (text: string) => {
    const kept = place.now()
    const block = (kept && codeBlockFrom(view, kept.from)) ?? sameBlock(view.state.doc, node)
    const { schema, tr } = view.state
    const content = text ? schema.text(text) : []
    const isChanged = block && block.node.textContent !== before
    if (block) tr.replaceWith(block.pos + 1, block.pos + 1 + block.node.content.size, content)
    else {
      const at = Math.min(pos, view.state.doc.content.size)
      const $at = view.state.doc.resolve(at)
      tr.insert($at.depth ? $at.after(1) : at, node.type.create(node.attrs, content))
    }
    const note = !block
      ? 'The block you edited was removed in the meantime, so yours was put back.'
      : isChanged && 'The block you edited was changed in the meantime, so yours was kept.'
    return { tr, note }
  }
  openWritten(view, anchor, { place, title, value: before, write })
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
  const write = (text: string) => {
    const kept = place.now()
    const { doc, selection, tr } = view.state
    const next = text.trim() ? [node.type.create({ ...node.attrs, value: text }, null, node.marks)] : []
    const isThere = kept !== undefined && doc.nodeAt(kept.from)?.type === node.type
    return isThere
      ? { tr: tr.replaceWith(kept.from, kept.from + node.nodeSize, next) }
      : {
          tr: tr.insert(selection.to, next),
          note: 'What you edited was removed in the meantime, so yours was put at the cursor.',
        }
  }
  openWritten(view, anchor, { place, title, value: String(node.attrs.value), write })
}

type WrittenSource = {
  place: KeptPlace
  title: string
  value: string
  /** Writes the text into the document as it is now. The note says if others have changed the place. */
  write: (text: string) => { tr: Transaction; note?: string | false }
}

function openWritten(view: EditorView, anchor: Element, { place, title, value, write }: WrittenSource): void {
  openSourcePopover(view, anchor, {
    title,
    value,
    draftOf: (text) => () => ({ doc: write(text).tr.doc }),
    save(text) {
      const { note, tr } = write(text)
      view.dispatch(tr)
      if (note) toast.info('Kept your version', { description: note })
      return true
    },
    onEnd: () => end(view, place),
  })
}

/** Returns the focus to the text, unless the person has moved it elsewhere. */
function end(view: EditorView, place: KeptPlace): void {
  place.release()
  if (!view.isDestroyed && document.activeElement === document.body) view.focus()
}
