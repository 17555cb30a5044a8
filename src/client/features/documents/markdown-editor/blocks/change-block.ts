import type { Node } from '@milkdown/kit/prose/model'
import { Selection, TextSelection, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { documentText, textBetweenPositions } from '../session/doc-text.ts'
import { build, isList, isListKind, kindOf, linesOf, type BlockKind, type ListKind } from './block-kinds.ts'

/** A block that the person has chosen: a top-level block, or a single item of a list. */
export type BlockTarget = {
  node: Node
  pos: number
  parent: Node
  /** Undefined at the top level. */
  parentPos: number | undefined
}

/** The block that starts at a position. */
export function blockTargetAt(doc: Node, pos: number): BlockTarget | undefined {
  const place = doc.resolve(pos)
  const node = place.nodeAfter
  return node ? { node, pos, parent: place.parent, parentPos: place.depth ? place.before() : undefined } : undefined
}

/** The block around a position, which is the innermost list item or else the top-level block. Quotes and tables count as a whole. */
export function targetAround(doc: Node, pos: number): BlockTarget | undefined {
  const place = doc.resolve(pos)
  if (!place.depth) return blockTargetAt(doc, pos)
  let depth = 1
  while (isList(place.node(depth)) && place.depth > depth) {
    depth++
    const within = place.depth > depth ? place.node(depth + 1) : undefined
    if (!isList(within)) break
    depth++
  }
  return blockTargetAt(doc, place.before(depth))
}

/** The blocks that a selection touches, as far as they are siblings. */
export function selectedBlocks({ doc, selection: { from, to } }: EditorState): BlockTarget[] {
  const first = targetAround(doc, from)
  const last = targetAround(doc, to)
  if (!first || !last) return []
  if (first.parentPos === last.parentPos) return siblings(doc, first, last.pos)
  const onTop = (pos: number) => (doc.resolve(pos).depth ? doc.resolve(pos).before(1) : pos)
  const start = blockTargetAt(doc, onTop(from))
  return start ? siblings(doc, start, onTop(to)) : []
}

function siblings(doc: Node, first: BlockTarget, until: number): BlockTarget[] {
  const found: BlockTarget[] = []
  for (let next: BlockTarget | undefined = first; next && next.pos <= until; next = blockTargetAt(doc, next.pos + next.node.nodeSize))
    found.push(next)
  return found
}

export function turnInto(view: EditorView, target: BlockTarget, kind: BlockKind): void {
  finish(view, withSelectionOf(view.state, turnBlocksInto(view.state.tr, [target], kind)))
}

/**
 * Turns neighbouring blocks into one list or one quote, or each into a heading. Tables and horizontal lines among them stay as they are.
 */
export function turnAllInto(view: EditorView, targets: readonly BlockTarget[], kind: BlockKind): void {
  const runs: BlockTarget[][] = [[]]
  for (const target of targets) {
    if (kindOf(target.node, target.parent)) runs.at(-1)?.push(target)
    else runs.push([])
  }
  const { tr } = view.state
  // Backwards, so that the positions of the remaining blocks stay valid.
  for (const run of runs.reverse()) if (run.length) turnBlocksInto(tr, run, kind)
  finish(view, withSelectionOf(view.state, tr))
}

/**
 * Selects the same words again after blocks have been replaced by others with the same text. They are found by what follows them, because a
 * callout loses its marker.
 */
function withSelectionOf({ doc, selection: { anchor, head } }: EditorState, tr: Transaction): Transaction {
  const { positionOf, text } = documentText(tr.doc)
  const [$anchor, $head] = [anchor, head].map((place) => {
    const { length } = textBetweenPositions(doc, place, doc.content.size)
    return tr.doc.resolve(positionOf(Math.max(0, text.length - length)))
  })
  return tr.setSelection(TextSelection.between($anchor, $head))
}

/** Like `turnAllInto`, for neighbouring blocks within a larger transaction. */
export function turnBlocksInto(tr: Transaction, targets: readonly BlockTarget[], kind: BlockKind): Transaction {
  const [{ node, parent, parentPos, pos }] = targets
  const { schema } = node.type
  const isItem = node.type.name === 'list_item' && parentPos !== undefined
  const nodes = targets.map((target) => target.node)
  if (isItem && isListKind(kind)) {
    const list = blockTargetAt(tr.doc, parentPos)
    return list ? turnBlocksInto(tr, [list], kind) : tr
  }
  if (isListKind(kind) && nodes.some(isList)) {
    const lists = nodes.map((block) => (isList(block) ? block : build(kind, linesOf(block, schema), schema)[0]))
    const items = lists.flatMap((list) => list.children)
    return replaced(tr, pos, nodes, [relisted(items, kind, (nodes.find(isList) ?? node).attrs.spread)])
  }
  const lines = nodes.flatMap((block) => linesOf(block, schema))
  const blocks = build(kind, lines, schema)
  if (!isItem) return replaced(tr, pos, nodes, blocks)

  // Split the list around the items that leave it.
  const index = tr.doc.resolve(pos).index()
  const part = (items: readonly Node[]) => (items.length ? [parent.type.create(parent.attrs, items)] : [])
  const before = part(parent.children.slice(0, index))
  const all = [...before, ...blocks, ...part(parent.children.slice(index + nodes.length))]
  return replaced(tr, parentPos, [parent], all, before[0]?.nodeSize)
}

/** The items, converted for another kind of list. */
function relisted(items: readonly Node[], kind: ListKind, spread: boolean): Node {
  const { bullet_list, ordered_list } = items[0].type.schema.nodes
  const isOrdered = kind === 'ordered'
  const now = items.map((item, index) =>
    item.type.create(
      {
        ...item.attrs,
        checked: kind === 'task' ? (item.attrs.checked ?? false) : null,
        label: isOrdered ? `${index + 1}.` : '•',
        number: null,
        listType: isOrdered ? 'ordered' : 'bullet',
      },
      item.content,
    ),
  )
  return isOrdered ? ordered_list.create({ order: 1, spread }, now) : bullet_list.create({ spread }, now)
}

/** Replaces blocks with others. The caret goes into the block that starts at the offset `caret` from the first one. */
function replaced(tr: Transaction, pos: number, old: readonly Node[], blocks: readonly Node[], caret = 0): Transaction {
  const size = old.reduce((sum, node) => sum + node.nodeSize, 0)
  tr.replaceWith(pos, pos + size, blocks)
  return tr.setSelection(Selection.near(tr.doc.resolve(pos + caret + 1)))
}

export function remove(view: EditorView, { node, parent, parentPos, pos }: BlockTarget): void {
  const isWholeList = node.type.name === 'list_item' && parent.childCount === 1 && parentPos !== undefined
  const [from, size] = isWholeList ? [parentPos, parent.nodeSize] : [pos, node.nodeSize]
  const tr = view.state.tr.delete(from, from + size)
  finish(view, tr.setSelection(Selection.near(tr.doc.resolve(Math.min(from, tr.doc.content.size)))))
}

export function duplicate(view: EditorView, { node, pos }: BlockTarget): void {
  const end = pos + node.nodeSize
  const copy = node.type.name === 'list_item' ? node.type.create({ ...node.attrs, number: null }, node.content) : node
  const tr = view.state.tr.insert(end, copy)
  finish(view, tr.setSelection(Selection.near(tr.doc.resolve(end + 1))))
}

/** Swaps neighbouring blocks with the block before or after them. The selection moves along. */
export function moveBlocks(view: EditorView, targets: readonly BlockTarget[], step: -1 | 1): boolean {
  const [first, last] = [targets[0], targets[targets.length - 1]]
  const { tr } = view.state
  const neighbour = first.parent.maybeChild(tr.doc.resolve((step < 0 ? first : last).pos).index() + step)
  if (!neighbour) return false
  const end = last.pos + last.node.nodeSize
  // Move the neighbour instead, so that the caret's block isn't rendered again.
  if (step < 0) tr.insert(end, neighbour).delete(first.pos - neighbour.nodeSize, first.pos)
  else tr.delete(end, end + neighbour.nodeSize).insert(first.pos, neighbour)
  finish(view, tr)
  return true
}

/** Moves a block to another place in the document. A list item joins a neighbouring list of its kind, or else gets a list of its own. */
export function moveTo(view: EditorView, { node, parent, parentPos, pos }: BlockTarget, near: number): void {
  const { doc, tr } = view.state
  const isItem = node.type.name === 'list_item'
  const { nodeAfter, nodeBefore } = doc.resolve(near)
  const step = !isItem ? 0 : nodeBefore?.type === parent.type ? -1 : nodeAfter?.type === parent.type ? 1 : 0
  const to = near + step
  const list = doc.resolve(to).parent
  const attrs = { ...node.attrs, ...(isList(list) && list.firstChild ? { listType: list.firstChild.attrs.listType } : {}) }
  const item = isItem ? node.type.create(attrs, node.content) : node
  const moved = isItem && !isList(list) ? parent.type.create({ ...parent.attrs, ...(parent.attrs.order && { order: 1 }) }, item) : item
  const isWholeList = isItem && parent.childCount === 1 && parentPos !== undefined
  const [from, size] = isWholeList ? [parentPos, parent.nodeSize] : [pos, node.nodeSize]
  if (to >= from && to <= from + size) return view.focus()
  tr.delete(from, from + size)
  const place = tr.mapping.map(to)
  tr.insert(place, moved)
  finish(view, tr.setSelection(Selection.near(tr.doc.resolve(place + 1))))
}

function finish(view: EditorView, tr: Transaction): void {
  view.dispatch(tr.scrollIntoView())
  view.focus()
}
