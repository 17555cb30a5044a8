import type { Node } from '@milkdown/kit/prose/model'
import type { ListItem, Root, RootContent } from 'mdast'
import { keyOf } from './block-keys.ts'
import type { Span } from './disk-state.ts'
import { countsUp, hasOwnNumbers, needsRoom, numbersIn } from './item-numbers.ts'
import { lcsMatch, pairUnmatched } from './lcs.ts'
import { lineStart } from './source-groups.ts'
import { hasRoom } from './parts.ts'
import type { SyncEditor } from './sync-editor.ts'

// An edited list is written over its source item by item. Items that contain lists are written block by block. What didn't change keeps its
// source, and what is new gets the same markers and indentation as its neighbours. "Old" always means what the source was parsed as.

/** Applies the difference between two texts to a third one with the same meaning as the first. */
export type Carry = (before: string, now: string, source: string) => string

interface Writing {
  parse: (markdown: string) => Root
  write: (blocks: readonly Node[]) => string
  /** Without it, changed items are written from scratch. */
  carry: Carry | undefined
}

interface EditedList extends Writing {
  block: Node
  /**
   * The list as it is in the file. `text` is its source from the start of its first line, and `items` are the ranges of its items, relative
   * to the first item.
   */
  old: Node
  text: string
  items: readonly Span[] | undefined
}

/** A list's source, with the places of its items in it. */
interface ListSource {
  text: string
  spans: readonly Span[]
  /** Parses an item whose content is needed. */
  itemAt: (index: number) => ItemSource | undefined
}

/** An item's parsed source. `text` starts at the beginning of the item's line or earlier. */
interface ItemSource {
  text: string
  item: ListItem
}

/** A block in an item with its source. */
interface ChildSource {
  node: Node
  tree: RootContent
  /** The text between this block and the one before it. */
  gap: string
  /** The source from the start of its line. For the first block, it starts after the item's marker. */
  text: string
}

const isList = (node: Node) => node.type.name.endsWith('_list')

/** Returns undefined if the two aren't lists of the same kind. */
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

function listOver(block: Node, old: Node, source: ListSource, writing: Writing): string {
  const { itemAt, spans, text } = source
  const { carry, write } = writing
  const style = styleOf(block, source)
  const lineOf = (index: number) => lineStart(text, spans[index].start)
  const alone = (item: Node) => write([block.copy(block.content.cut(0, 0).addToStart(item))])

  /** Writes a new item. If it was split off from the item before it, the blocks that it took along keep their source. */
  const added = (item: Node, before: number) => {
    const known = before >= 0 && item.childCount > 1 ? childrenOf(old.child(before), itemAt(before)) : undefined
    const taken = known && sourceOfRest(item, known)
    const own = taken === undefined ? item : item.copy(item.content.cut(0, item.child(0).nodeSize))
    return inStyle(alone(own), style) + (taken ?? '')
  }
  const edited = (item: Node, from: number) =>
    itemOver(item, old.child(from), itemAt(from), writing) ??
    carry?.(alone(old.child(from)), alone(item), text.slice(lineOf(from), spans[from].end))

  let result = ''
  /** The old index of the previous item: -1 if that is new, -2 before the first one. */
  let last = -2
  for (const [i, { from, isKept, node }] of paired(block, old).entries()) {
    const isNext = last >= 0 && from === last + 1
    if (i) result += isNext ? text.slice(spans[last].end, lineOf(from)) : style.gap
    const known = from < 0 ? undefined : isKept ? text.slice(lineOf(from), spans[from].end) : edited(node, from)
    result += numbered(known ?? added(node, last), i, style)
    last = from
  }
  return result
}

const MARKER = /^(?:[-+*]|(\d+)[.)])(?=\s|$)/

type ListStyle = ReturnType<typeof styleOf>

/** How a list's source formats its items. */
function styleOf(block: Node, { spans, text }: ListSource) {
  const [mark, room] = /^(?:[-+*]|\d+[.)])( {1,4}(?! )|\t)?/.exec(text.slice(spans[0].start)) ?? ['', '']
  const numbers = spans.map((span) => Number(MARKER.exec(text.slice(span.start))?.[1] ?? Number.NaN))
  return {
    /** The text between two items. */
    gap: spans.length > 1 ? text.slice(spans[0].end, lineStart(text, spans[1].start)) : block.attrs.spread ? '\n\n' : '\n',
    indent: text.slice(lineStart(text, spans[0].start), spans[0].start),
    /** The last character of the marker, without its number. */
    sign: mark.trim().slice(-1),
    /** The white space between a marker and its text. */
    room: room || ' ',
    /** The first number, if the numbers count up. Otherwise only the first item's number matters. */
    countsFrom: countsUp(numbers) ? numbers[0] : undefined,
    order: block.attrs.order as number | undefined,
    /** The numbers of the items if each has its own. */
    own: hasOwnNumbers(block) ? numbersIn(block) : undefined,
  }
}

/** Formats a serialized item like the others in its list. */
function inStyle(written: string, { indent, room, sign }: ListStyle): string {
  const [mark = ''] = MARKER.exec(written) ?? []
  const inside = room === '\t' ? room : ' '.repeat(mark.length + room.length)
  const lines = written.slice(mark.length).replaceAll(`\n${' '.repeat(mark.length + 1)}`, `\n${inside}`)
  const own = mark.slice(0, -1) + sign + lines.replace(/^ /, room)
  return own.replace(/^(?=.)/gm, indent)
}

/** Writes an item's own number, or continues the numbering of a list that counts up. */
function numbered(item: string, i: number, { countsFrom, order, own }: ListStyle): string {
  const number = own ? own[i] : countsFrom !== undefined ? countsFrom + i : i ? undefined : order
  return number === undefined ? item : item.replace(/^(\s*)\d+/, (_, space: string) => `${space}${number}`)
}

/** Pairs the blocks of an edited list or item with the old ones, and tells which are unchanged. */
function paired(now: Node, old: Node) {
  const matches = lcsMatch(now.children.map(keyOf), old.children.map(keyOf))
  const pairs = pairUnmatched(matches, old.childCount)
  return now.children.map((node, i) => ({ node, from: matches[i] >= 0 ? matches[i] : (pairs.get(i) ?? -1), isKept: matches[i] >= 0 }))
}

/** The blocks in an item with their source. */
function childrenOf(old: Node, source: ItemSource | undefined): ChildSource[] | undefined {
  const trees = source?.item.children.filter((child) => child.type !== 'definition')
  if (!source || trees?.length !== old.childCount) return undefined
  const { text } = source
  let end = startOf(source.item)
  return trees.map((tree, i) => {
    const start = i ? lineStart(text, startOf(tree)) : startOf(tree)
    const child = { node: old.child(i), tree, gap: text.slice(end, start), text: text.slice(start, tree.position?.end.offset) }
    end = endOf(tree)
    return child
  })
}

/** The source of all blocks of an item but the first, if it is known for each of them. */
function sourceOfRest(item: Node, known: readonly ChildSource[]): string | undefined {
  const rest = item.children.slice(1).map((child) => known.find(({ node }) => keyOf(node) === keyOf(child)))
  return rest.every((child) => child !== undefined) ? rest.map(({ gap, text }) => gap + text).join('') : undefined
}

/** Writes an item over its source, block by block. Returns undefined if the item contains no list or has changed its kind. */
function itemOver(item: Node, old: Node, source: ItemSource | undefined, writing: Writing): string | undefined {
  const { carry, write } = writing
  const known = old.children.slice(1).some(isList) && old.attrs.checked === item.attrs.checked ? childrenOf(old, source) : undefined
  const now = paired(item, old)
  if (!known || !source || now[0].from || isList(old.child(0))) return undefined
  const { text } = source
  const inside = /^[ \t]*/.exec(known[1].text)?.[0] ?? ''
  const indented = (written: string) => written.replace(/^(?=.)/gm, inside)

  let result = text.slice(lineStart(text, startOf(source.item)), startOf(source.item))
  let last = -1
  for (const { from, isKept, node } of now) {
    const was = known[from]
    const gap = was && from === last + 1 ? was.gap : isList(node) && !item.attrs.spread ? '\n' : '\n\n'
    result += node.type.name === 'ordered_list' && needsRoom(numbersIn(node)[0]) && !hasRoom(gap) ? '\n\n' : gap
    last = from
    if (isKept) result += was.text
    else if (
      was &&
      isList(node) &&
      node.type === was.node.type &&
      was.tree.type === 'list' &&
      was.tree.children.length === was.node.childCount
    ) {
      const { children } = was.tree
      const spans = children.map((child) => ({ start: startOf(child), end: endOf(child) }))
      result += listOver(node, was.node, { text, spans, itemAt: (index) => ({ text, item: children[index] }) }, writing)
    } else if (was && carry) result += carry(write([was.node]), write([node]), was.text)
    // The first block follows the item's marker on the same line.
    else result += from ? indented(write([node])) : indented(write([node])).trimStart()
  }
  return result
}

const startOf = ({ position }: RootContent) => position?.start.offset ?? 0
const endOf = ({ position }: RootContent) => position?.end.offset ?? 0

/** Changes a list's markers if it would otherwise merge with the list before it. */
export function markedApart(list: string, before: string, editor: SyncEditor): string {
  const markOf = (text: string) => /^\s*(?:[-+*]|\d+[.)])/.exec(text)?.[0].at(-1) ?? ''
  const taken = markOf(before)
  if (markOf(list) !== taken) return list
  const mark = { '.': ')', ')': '.', '-': '*', '*': '-', '+': '-' }[taken] ?? taken
  const [tree] = editor.parseTree(list).children
  const items = tree?.type === 'list' ? tree.children : []
  return items.reduce((text, item) => {
    const at = startOf(item)
    const place = at + (/^\d*/.exec(text.slice(at))?.[0].length ?? 0)
    return text.slice(0, place) + mark + text.slice(place + 1)
  }, list)
}
