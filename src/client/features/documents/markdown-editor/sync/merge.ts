import { Fragment, type Node, Slice } from '@milkdown/kit/prose/model'
import { TextSelection, type Transaction } from '@milkdown/kit/prose/state'
import { ReplaceStep } from '@milkdown/kit/prose/transform'
import { changesBetween } from '../../../../../shared/text-merge/line-diff.ts'
import { isEmptyLine, keyOf, sameKeys, stripIds } from './block-keys.ts'
import type { DiskState } from './disk-state.ts'
import { hasOwnNumbers, withOwnNumbers } from './item-numbers.ts'
import { type MergeOp, planMerge } from './plan-merge.ts'
import type { SyncEditor } from './sync-editor.ts'

/** A range of positions in the document. */
export interface DocRange {
  from: number
  to: number
}

export interface MergeResult {
  /** The state that the document is now in sync with. */
  next: DiskState
  /** A short sentence for the person that says what happened. */
  result: string
  /** The number of blocks for which the person's version was kept instead of the file's. */
  conflicts: number
  /** The text of the file's version of these blocks. */
  leftOut: string
  /** The ranges of the document that the merge has changed. */
  flashes: DocRange[]
}

/** Receives each transaction of a merge before it is dispatched, with the ranges that it changes. */
export type TagMerge = (transaction: Transaction, flashes: DocRange[]) => void

/** Applies the changes between two states of the file to the document. What the person changed stays. */
export function mergeInto(editor: SyncEditor, disk: DiskState, next: DiskState, tag: TagMerge): MergeResult {
  editor.flushTyping()
  const view = editor.view()
  const { doc, selection } = view.state
  const base = disk.nodes.map((block) => block.node)
  const hasEdited = !sameKeys(doc.children, base)
  // The empty paragraph of an empty file isn't text that somebody has written.
  const theirs = next.nodes.map((block) => block.node).filter((block) => !hasEdited || next.nodes.length > 1 || !isEmptyLine(block))

  const tr = view.state.tr
  const changes: (DocRange & { steps: number })[] = []
  /** Where the ends of the selection are that were inside of what has been replaced. */
  const kept = new Map<number, { at: number; steps: number }>()
  const leftOut: Node[] = []
  const conflicts = mergeChildren({ base, ours: doc, theirs, at: 0 })
  const flashes = changes.map(({ from, to, steps }) => {
    const after = tr.mapping.slice(steps)
    return { from: after.map(from, -1), to: after.map(to, 1) }
  })
  if (kept.size > 0 && selection instanceof TextSelection) {
    const [anchor, head] = [selection.anchor, selection.head].map((place) => {
      const { at, steps } = kept.get(place) ?? { at: place, steps: 0 }
      return tr.doc.resolve(tr.mapping.slice(steps).map(at))
    })
    tr.setSelection(TextSelection.between(anchor, head))
  }
  if (tr.docChanged) {
    tr.setMeta('addToHistory', false)
    tag(tr, flashes)
    view.dispatch(tr)
  }

  if (!hasEdited && !sameKeys(view.state.doc.children, theirs)) {
    const all = view.state.tr.replaceWith(0, view.state.doc.content.size, theirs).setMeta('addToHistory', false)
    tag(all, [])
    view.dispatch(all)
    console.error('markdown editor: merge fell back to a full replace')
  }
  return { next, result: sentence(), conflicts, flashes, leftOut: leftOut.map(textOf).filter(Boolean).join('\n') }

  /** Merges the children of a node that starts at a position. Goes from last to first, so that no replacement moves another. */
  function mergeChildren({ base, ours, theirs, at }: { base: readonly Node[]; ours: Node; theirs: readonly Node[]; at: number }): number {
    const plan = planMerge(base.map(keyOf), ours.children.map(keyOf), theirs.map(keyOf))
    const starts = [at]
    for (const child of ours.children) starts.push((starts.at(-1) ?? at) + child.nodeSize)
    let left = plan.conflicts
    for (const range of plan.leftOut) leftOut.push(...theirs.slice(...range))
    const steps: { from: number; to: number; run(): void }[] = [
      ...plan.ops.map((op) => ({ ...op, run: () => replace(ours, theirs, op, starts) })),
      ...plan.contested.map((one) => ({
        from: one.ours,
        to: one.ours + 1,
        run() {
          const at = starts[one.ours] + 1
          const [was, mine, new_] = inOneNumbering([base[one.base], ours.child(one.ours), theirs[one.theirs]], at)
          if (areParents(was, mine, new_)) left += mergeChildren({ base: was.children, ours: mine, theirs: new_.children, at }) - 1
          else if (mergeText(was, mine, new_, at)) left--
          else leftOut.push(new_)
        },
      })),
    ]
    steps
      .map((step, i) => ({ step, i }))
      .sort((one, other) => other.step.from - one.step.from || other.step.to - one.step.to || other.i - one.i)
      .forEach(({ step }) => step.run())
    return left
  }

  /** If one version of a list has dates, the numbers of the others are as good as dates, too. `at` is where the person's version starts. */
  function inOneNumbering(versions: Node[], at: number): Node[] {
    const [, mine] = versions
    if (!versions.every(({ type }) => type.name === 'ordered_list') || !versions.some(hasOwnNumbers)) return versions
    const numbered = versions.map(withOwnNumbers)
    if (keyOf(mine) !== keyOf(numbered[1])) {
      tr.setNodeAttribute(at - 1, 'order', 1)
      mine.forEach((_, offset, i) => void tr.setNodeAttribute(at + offset, 'number', numbered[1].child(i).attrs.number))
    }
    return numbered
  }

  /**
   * Merges the text of a block whose content starts at a position, or of the only block inside it that has changed, as in a list item. Returns
   * false if both sides changed words next to each other. In code, there must be a line break between the changes, and in other text an
   * unchanged word, unless both only added something.
   */
  function mergeText(was: Node, mine: Node, now: Node, at: number): boolean {
    const [bareWas, bareMine, bareNow] = [was, mine, now].map(stripIds)
    if (!bareWas.sameMarkup(bareMine) || !bareWas.sameMarkup(bareNow)) return false
    if (!was.isTextblock) {
      if (mine.childCount !== was.childCount || now.childCount !== was.childCount) return false
      const isChanged = (child: Node, i: number) => [mine, now].some((other) => keyOf(other.child(i)) !== keyOf(child))
      const changed = was.children.flatMap((child, i) => (isChanged(child, i) ? [i] : []))
      if (changed.length !== 1) return false
      const [i] = changed
      const start = mine.children.slice(0, i).reduce((place, child) => place + child.nodeSize, at)
      return mergeText(was.child(i), mine.child(i), now.child(i), start + 1)
    }
    const [own, other] = [changedPart(bareWas, bareMine), changedPart(bareWas, bareNow)]
    if (!own || !other) return false
    const isBehind = other.from > own.to
    const [start, end] = isBehind ? [own.to, other.from] : [other.to, own.from]
    const between = start < end ? was.textBetween(start, end, '\n', '\uFFFC') : ''
    const isCode = was.type.spec.code
    const onlyAdded = !isCode && own.from === own.to && other.from === other.to
    if (!onlyAdded && !(isCode ? /\n/ : /\s\S+\s/).test(between)) return false
    // The other writer has an earlier state of what the person typed.
    if (onlyAdded && own.from === other.from && wordsIn(mine, own).startsWith(wordsIn(now, other))) return true
    // Of two additions at one place, the person's comes last, and the caret stays behind it.
    const from = at + other.from + (isBehind ? own.end - own.to : 0)
    tr.replace(from, from + other.to - other.from, new Slice(now.content.cut(other.from, other.end), 0, 0))
    changes.push({ from, to: from + other.end - other.from, steps: tr.steps.length })
    return true
  }

  /** Replaces a run of blocks with the smallest possible change, so that a caret next to it stays in place. */
  function replace(ours: Node, theirs: readonly Node[], { from, to, nodes }: MergeOp, starts: readonly number[]) {
    const now = theirs.slice(...nodes)
    const [list, newList] = [ours.maybeChild(from), now.at(0)]
    // Only the changed items, because the caret may be in one between them.
    if (
      list &&
      newList &&
      to - from === 1 &&
      now.length === 1 &&
      areParents(list, list, newList) &&
      stripIds(list).sameMarkup(stripIds(newList))
    ) {
      mergeChildren({ base: list.children, ours: list, theirs: newList.children, at: starts[from] + 1 })
      return
    }
    const bare = (blocks: readonly Node[]) => Fragment.from(blocks.map(stripIds))
    const [old, wanted] = [bare(ours.children.slice(from, to)), bare(now)]
    const start = old.findDiffStart(wanted)
    if (start === null) return
    const end = old.findDiffEnd(wanted) ?? { a: old.size, b: wanted.size }
    const overlap = Math.max(0, start - Math.min(end.a, end.b))
    const slice = ours.type.create(ours.attrs, Fragment.from(now)).slice(start, end.b + overlap)
    const place = starts[from]
    // An exact step, because fitting the slice could shift the cells of a table.
    const step = new ReplaceStep(place + start, place + end.a + overlap, slice)
    const isWhole = tr.maybeStep(step).failed !== null
    if (isWhole) tr.replaceWith(place, starts[to], now)
    const [changedFrom, changedTo] = isWhole ? [0, wanted.size] : [start, end.b + overlap]
    changes.push({ from: place + changedFrom, to: place + changedTo, steps: tr.steps.length })
    // A caret in unchanged words between two changes stays with these words.
    for (const at of new Set([selection.anchor, selection.head]))
      if (at > place + start && at <= place + end.a + overlap) {
        const moved = changesBetween(lettersIn(old), lettersIn(wanted), '\n').mapPos(at - place, -1)
        kept.set(at, { at: place + moved, steps: tr.steps.length })
      }
  }

  function sentence(): string {
    if (conflicts === 1) return 'a block you are editing was also changed elsewhere, so your version was kept'
    if (conflicts) return `${conflicts} blocks you are editing were also changed elsewhere, so your version was kept`
    if (!tr.docChanged && next.fm === disk.fm) return 'file changed on disk, nothing visible changed'
    return hasEdited ? 'merged another edit around your unsaved edits' : 'merged another edit'
  }
}

/**
 * Whether all three versions are the same kind of list, quote or table, or an item of several blocks. Each side may have changed different
 * blocks in it, so its children can be merged.
 */
function areParents(was: Node, mine: Node, now: Node): boolean {
  if (was.type !== mine.type || was.type !== now.type) return false
  if (was.type.name !== 'list_item') return /_list$|^(blockquote|table)$/.test(was.type.name)
  return [was, mine, now].some(({ childCount }) => childCount > 1) && stripIds(was).hasMarkup(now.type, stripIds(now).attrs)
}

/** The text of blocks, with exactly one letter for each place in the document. */
const lettersIn = (blocks: Fragment): string =>
  blocks.content.map((node) => node.text ?? (node.isLeaf ? '\uFFFC' : `\n${lettersIn(node.content)}\n`)).join('')

const textOf = (block: Node) => block.textBetween(0, block.content.size, '\n', ' ')

const wordsIn = (block: Node, { from, end }: { from: number; end: number }) => block.textBetween(from, end, '\n', '\uFFFC')

/** The part of a block's content that was changed, `from` to `to`, and where it now ends. */
function changedPart({ content: before }: Node, { content: after }: Node): { from: number; to: number; end: number } | undefined {
  const from = before.findDiffStart(after)
  const ends = before.findDiffEnd(after)
  if (from === null || !ends) return undefined
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b))
  return { from, to: ends.a + overlap, end: ends.b + overlap }
}
