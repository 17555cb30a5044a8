import type { Node } from '@milkdown/kit/prose/model'
import { keyOf } from './block-keys.ts'
import type { Span } from './disk-state.ts'
import { lcsMatch, pairUnmatched } from './lcs.ts'
import { lineStart } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'

/** Writes the difference between two texts into a third, which says the same as the first. */
export type Carry = (before: string, now: string, source: string) => string

interface EditedList {
  block: Node
  /** The list as the file has it, with its source from the beginning of its line and the places of its items, from its first item. */
  old: Node
  text: string
  items: readonly Span[] | undefined
  write: (blocks: readonly Node[]) => string
  /** Without it the items that changed are written anew. */
  carry: Carry | undefined
}

const MARKER = /^(?:[-+*]|(\d+)[.)])(?=\s|$)/

/**
 * An edited list written over its source item by item: items that did not change keep their source. Nothing when the two are not
 * lists of one kind.
 */
export function splicedList({ block, old, text, items, write, carry }: EditedList): string | undefined {
  if (!items || !block.type.name.endsWith('_list') || block.type !== old.type || items.length !== old.childCount) return undefined
  const indent = items.length ? text.length - text.trimStart().length : 0
  const spans = items.map((item) => ({ start: item.start + indent, end: item.end + indent }))
  const edited = block.children
  const before = old.children
  const matches = lcsMatch(edited.map(keyOf), before.map(keyOf))
  const pairs = pairUnmatched(matches, before.length)
  const alone = (item: Node) => write([block.copy(block.content.cut(0, 0).addToStart(item))])
  const gap = spans.length > 1 ? text.slice(spans[0].end, lineStart(text, spans[1].start)) : block.attrs.spread ? '\n\n' : '\n'
  const model = MARKER.exec(text.slice(spans[0].start))?.[0] ?? ''

  // Numbers that count up go on doing so.
  const numbers = spans.map((span) => Number(MARKER.exec(text.slice(span.start))?.[1] ?? Number.NaN))
  const isCounting = numbers.every((number, i) => number === numbers[0] + i)
  const numbered = (item: string, i: number) =>
    isCounting ? item.replace(/^(\s*)\d+/, (_, space: string) => `${space}${numbers[0] + i}`) : item

  let result = ''
  let last = -2
  edited.forEach((item, i) => {
    const from = matches[i] >= 0 ? matches[i] : (pairs.get(i) ?? -1)
    if (i) result += from === last + 1 && last >= 0 ? text.slice(spans[last].end, lineStart(text, spans[from].start)) : gap
    const isKept = matches[i] >= 0
    if (from < 0 || !(isKept || carry)) {
      const written = alone(item).replace(MARKER, (marker) => marker.slice(0, -1) + model.slice(-1))
      result += numbered(written.replace(/^(?=.)/gm, ' '.repeat(indent)), i)
    } else {
      const source = text.slice(lineStart(text, spans[from].start), spans[from].end)
      result += numbered(isKept || !carry ? source : carry(alone(before[from]), alone(item), source), i)
    }
    last = from
  })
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
