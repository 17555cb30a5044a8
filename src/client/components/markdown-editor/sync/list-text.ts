import type { Node } from '@milkdown/kit/prose/model'
import type { ListItem, Root } from 'mdast'
import { keyOf } from './block-keys.ts'
import type { Span } from './disk-state.ts'
import { lcsMatch, pairUnmatched } from './lcs.ts'
import { lineStart } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'

/** Writes the difference between two texts into a third, which says the same as the first. */
export type Carry = (before: string, now: string, source: string) => string

interface Writing {
  parse: (markdown: string) => Root
  write: (blocks: readonly Node[]) => string
  /** Without it the items that changed are written anew. */
  carry: Carry | undefined
}

interface EditedList extends Writing {
  block: Node
  /** The list as the file has it, with its source from the beginning of its line and the places of its items, from its first item. */
  old: Node
  text: string
  items: readonly Span[] | undefined
}

/** A list's source, with the places of its items in it. */
interface ListSource {
  text: string
  spans: readonly Span[]
  /** What an item consists of, in a text that begins no later than its line. */
  itemAt: (index: number) => { text: string; item: ListItem } | undefined
}

const MARKER = /^(?:[-+*]|(\d+)[.)])(?=\s|$)/
const isList = (node: Node) => node.type.name.endsWith('_list')

/**
 * An edited list written over its source item by item, also in lists within it: items that did not change keep their source.
 * Nothing when the two are not lists of one kind.
 */
export function splicedList({ block, items, old, text, ...writing }: EditedList): string | undefined {
  if (!items || !isList(block) || block.type !== old.type || items.length !== old.childCount) return undefined
  const indent = text.length - text.trimStart().length
  const spans = items.map((item) => ({ start: item.start + indent, end: item.end + indent }))
  const itemAt = (index: number) => {
    const own = text.slice(lineStart(text, spans[index].start), spans[index].end)
    const [list] = writing.parse(own).children
    return list?.type === 'list' ? { text: own, item: list.children[0] } : undefined
  }
  return listOver(block, old, { text, spans, itemAt }, writing)
}

/** Pairs the blocks of an edited list or item with those that they were, and tells which are as they were. */
function paired(now: Node, old: Node) {
  const matches = lcsMatch(now.children.map(keyOf), old.children.map(keyOf))
  const pairs = pairUnmatched(matches, old.childCount)
  return now.children.map((node, i) => ({ node, from: matches[i] >= 0 ? matches[i] : (pairs.get(i) ?? -1), isKept: matches[i] >= 0 }))
}

function listOver(block: Node, old: Node, source: ListSource, writing: Writing): string {
  const { spans, text } = source
  const { carry, write } = writing
  const alone = (item: Node) => write([block.copy(block.content.cut(0, 0).addToStart(item))])
  const gap = spans.length > 1 ? text.slice(spans[0].end, lineStart(text, spans[1].start)) : block.attrs.spread ? '\n\n' : '\n'
  const indent = text.slice(lineStart(text, spans[0].start), spans[0].start)
  const [model, room] = /^(?:[-+*]|\d+[.)])( {1,4}(?! )|\t)?/.exec(text.slice(spans[0].start)) ?? ['', '']

  // Numbers that count up go on doing so.
  const numbers = spans.map((span) => Number(MARKER.exec(text.slice(span.start))?.[1] ?? Number.NaN))
  const isCounting = numbers.every((number, i) => number === numbers[0] + i)
  const numbered = (item: string, i: number) => {
    const number = isCounting ? numbers[0] + i : i ? undefined : block.attrs.order
    return number === undefined ? item : item.replace(/^(\s*)\d+/, (_, space: string) => `${space}${number}`)
  }

  /** An item that the file does not have, marked like the others. What it took over from the one before it keeps its source. */
  const added = (item: Node, before: number) => {
    const known = before >= 0 && item.childCount > 1 ? childrenAt(old.child(before), source.itemAt(before)) : undefined
    const taken = item.children.slice(1).map((child) => known?.find(({ node }) => keyOf(node) === keyOf(child)))
    const isTaken = taken.length > 0 && taken.every((child) => child !== undefined)
    const written = alone(isTaken ? item.copy(item.content.cut(0, item.child(0).nodeSize)) : item)
    const [mark = ''] = MARKER.exec(written) ?? []
    const inside = room === '\t' ? room : ' '.repeat(mark.length + (room || ' ').length)
    const lines = written.slice(mark.length).replaceAll(`\n${' '.repeat(mark.length + 1)}`, `\n${inside}`)
    const own = mark.slice(0, -1) + model.trim().slice(-1) + lines.replace(/^ /, room || ' ')
    return own.replace(/^(?=.)/gm, indent) + (isTaken ? taken.map((child) => child.gap + child.text).join('') : '')
  }

  let result = ''
  let last = -2
  paired(block, old).forEach(({ from, isKept, node }, i) => {
    if (i) result += from === last + 1 && last >= 0 ? text.slice(spans[last].end, lineStart(text, spans[from].start)) : gap
    const was = from < 0 ? '' : text.slice(lineStart(text, spans[from].start), spans[from].end)
    const edited = () => itemOver(node, old.child(from), source.itemAt(from), writing) ?? carry?.(alone(old.child(from)), alone(node), was)
    result += numbered((from < 0 ? undefined : isKept ? was : edited()) ?? added(node, last), i)
    last = from
  })
  return result
}

/** The blocks in an item with their source, and what stands before it: each but the first from the beginning of its line. */
function childrenAt(old: Node, place: ReturnType<ListSource['itemAt']>) {
  const trees = place?.item.children.filter((child) => child.type !== 'definition')
  if (!place || trees?.length !== old.childCount) return undefined
  const { text } = place
  let end = place.item.position?.start.offset ?? 0
  return trees.map((tree, i) => {
    const at = tree.position?.start.offset ?? 0
    const start = i ? lineStart(text, at) : at
    const child = { node: old.child(i), tree, gap: text.slice(end, start), text: text.slice(start, tree.position?.end.offset) }
    end = tree.position?.end.offset ?? 0
    return child
  })
}

/** An item written over its source block by block. Nothing where it has no list in it, or is another kind of item now. */
function itemOver(item: Node, old: Node, place: ReturnType<ListSource['itemAt']>, writing: Writing): string | undefined {
  const { carry, write } = writing
  const known = old.children.slice(1).some(isList) && old.attrs.checked === item.attrs.checked ? childrenAt(old, place) : undefined
  const now = paired(item, old)
  if (!known || !place || now[0].from || isList(old.child(0))) return undefined
  const start = place.item.position?.start.offset ?? 0
  const inside = /^[ \t]*/.exec(known[1].text)?.[0] ?? ''
  const indented = (text: string) => text.replace(/^(?=.)/gm, inside)
  let result = place.text.slice(lineStart(place.text, start), start)
  let last = -1
  for (const { from, isKept, node } of now) {
    const was = known[from]
    result += was && from === last + 1 ? was.gap : isList(node) && !item.attrs.spread ? '\n' : '\n\n'
    last = from
    if (isKept) result += was.text
    else if (was && isList(node) && node.type === was.node.type && was.tree.type === 'list') {
      const { children } = was.tree
      const spans = children.map(({ position }) => ({ start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 }))
      result += listOver(
        node,
        was.node,
        { text: place.text, spans, itemAt: (index) => ({ text: place.text, item: children[index] }) },
        writing,
      )
    } else if (was && carry) result += carry(write([was.node]), write([node]), was.text)
    else result += from ? indented(write([node])) : indented(write([node])).trimStart()
  }
  return result
}

/** A list's source with marks that part it from the list before it, which would else go on in it. */
export function markedApart(list: string, before: string, editor: SyncEditor): string {
  const markOf = (text: string) => /^\s*(?:[-+*]|\d+[.)])/.exec(text)?.[0].at(-1) ?? ''
  const taken = markOf(before)
  if (markOf(list) !== taken) return list
  const mark = { '.': ')', ')': '.', '-': '*', '*': '-', '+': '-' }[taken] ?? taken
  const [tree] = editor.parseTree(list).children
  const items = tree?.type === 'list' ? tree.children : []
  return items.reduce((text, item) => {
    const at = item.position?.start.offset ?? 0
    const place = at + (/^\d*/.exec(text.slice(at))?.[0].length ?? 0)
    return text.slice(0, place) + mark + text.slice(place + 1)
  }, list)
}
