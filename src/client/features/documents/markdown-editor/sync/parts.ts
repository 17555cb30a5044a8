import type { Node } from '@milkdown/kit/prose/model'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { isEmptyLine, keyOf } from './block-keys.ts'
import type { BodyAnalysis, DiskState, SourceGroup } from './disk-state.ts'
import { lcsMatch } from './lcs.ts'
import { areAlike } from './plan-merge.ts'
import { lineStart } from './source-groups.ts'
import { writtenBlock } from './written-blocks.ts'

/** A part of the text to save: an unchanged group of the file, or a newly written block, which may replace a group. */
export interface Part {
  nodes: readonly Node[]
  group: SourceGroup | undefined
  /** The newly written text. If undefined, the group keeps its source. */
  text: string | undefined
}

/** A part with its position in the text. */
export interface PlacedPart extends Part {
  start: number
  end: number
}

/** How the editor writes an empty paragraph, and reads it again. */
const EMPTY_LINE = '<br />'

/** The parts of the text to save, in order. `rewrite` returns the source of a changed block, which may replace a group. */
export function savedParts(
  disk: DiskState,
  blocks: readonly Node[],
  rewrite: (block: Node, group: SourceGroup | undefined) => string,
): Part[] {
  const { body, groups, nodes } = disk
  const matches = keptBlocks(disk, blocks)
  const parts: Part[] = []
  /** Definitions after a removed block stay, because others may refer to them. */
  const remove = (group: SourceGroup) => {
    const tail = group.size ? body.slice(group.ownEnd, group.end).trimStart() : undefined
    if (tail !== '') parts.push({ nodes: [], group, text: tail })
  }
  // What Return adds at the end is written once it has text.
  const last = blocks.findLastIndex((block) => writtenBlock(block))
  let at = 0
  let place = 0
  while (place <= blocks.length) {
    const from = place
    while (place < blocks.length && !nodes[matches[place]]?.group) place++
    const kept = place < blocks.length ? nodes[matches[place]].group : undefined
    const limit = kept?.index ?? groups.length
    const changed = blocks.slice(from, place).filter((block, i) => writtenBlock(block) || (from + i < last && isEmptyLine(block)))
    const places = counterparts(changed, groups.slice(at, limit), disk)
    for (const block of changed) {
      const group = places.get(block)
      while (group && at < group.index) remove(groups[at++])
      if (group) at++
      // A moved or copied block keeps its source.
      const source = group ? undefined : sourceOfBlock(disk, block)
      const anew = () => rewrite(writtenBlock(block, group && nodes[group.first]?.node) ?? block, group)
      const text = source ?? (isEmptyLine(block) ? EMPTY_LINE : anew())
      parts.push({ nodes: [block], group, text: text + groupTailOf(disk, group) })
    }
    while (at < limit) remove(groups[at++])
    if (!kept) break
    parts.push({ nodes: blocks.slice(place, place + kept.size), group: kept, text: undefined })
    at = limit + 1
    place += kept.size
  }
  return parts
}

/** The index in the file for each unchanged block, or -1 for a changed one. */
function keptBlocks({ nodes }: DiskState, blocks: readonly Node[]): number[] {
  const matches = lcsMatch(
    blocks.map(keyOf),
    nodes.map((block) => keyOf(block.node)),
  )
  // A group with several blocks is kept only if all of them are unchanged.
  for (let i = 0; i < matches.length; i++) {
    const group = nodes[matches[i]]?.group
    if (!group || group.size === 1) continue
    let run = 0
    while (run < group.size && matches[i + run] === group.first + run) run++
    if (run < group.size) matches[i] = -1
    else i += run - 1
  }
  return matches
}

/** Returns the group that each changed block replaces. */
function counterparts(changed: readonly Node[], between: readonly SourceGroup[], disk: DiskState): Map<Node, SourceGroup> {
  const removed = between.filter((group) => group.size)
  if (changed.length === removed.length) return new Map(changed.map((block, i) => [block, removed[i]]))
  const pairs = new Map<Node, SourceGroup>()
  let next = 0
  for (const block of changed) {
    const found = removed.findIndex((group, i) => i >= next && areAlike(keyOf(disk.nodes[group.first].node), keyOf(block)))
    if (found < 0) continue
    pairs.set(block, removed[found])
    next = found + 1
  }
  return pairs
}

/** The source of a block with equal content, if the text has one. */
export function sourceOfBlock({ body, nodes }: BodyAnalysis, block: Node): string | undefined {
  const key = keyOf(block)
  const group = nodes.find(({ node }) => node === block || keyOf(node) === key)?.group
  return group?.size === 1 ? body.slice(lineStart(body, group.start), group.ownEnd) : undefined
}

/** The source after a group's own block that belongs to the group. */
export const groupTailOf = ({ body }: DiskState, group: SourceGroup | undefined): string =>
  group ? body.slice(group.ownEnd, group.end) : ''

export const sourceOfPart = ({ body }: DiskState, { text, group }: Part): string =>
  text ?? (group ? body.slice(lineStart(body, group.start), group.end) : '')

/** Joins the parts, and keeps the file's own blank lines where possible. */
export function joinParts(disk: DiskState, parts: readonly Part[], { isRoomy }: { isRoomy: boolean }) {
  const { body, groups, fm } = disk
  const lineBreak = lineBreakOf(disk)
  const used = new Set<number>()
  const gapAfter = (index: number) => body.slice(groups[index].end, lineStart(body, groups[index + 1].start))
  /** The blank lines after a group, unless they were already used elsewhere. */
  const roomAfter = (index: number) => {
    if (index < 0 || index >= groups.length - 1 || used.has(index) || !hasRoom(gapAfter(index))) return undefined
    used.add(index)
    return gapAfter(index)
  }
  let text = groups.length ? body.slice(0, lineStart(body, groups[0].start)) : body
  const placed = parts.map((part, i): PlacedPart => {
    const before = parts[i - 1]
    const isNext = before?.group && part.group?.index === before.group.index + 1
    const gap = isNext ? gapAfter(before.group?.index ?? 0) : ''
    const isKept = part.text === undefined && before?.text === undefined
    if (isNext && (isKept || !isRoomy || hasRoom(gap))) {
      used.add(before.group?.index ?? 0)
      text += gap
    } else if (before) {
      text += roomAfter(before.group?.index ?? -1) ?? roomAfter((part.group?.index ?? 0) - 1) ?? lineBreak + lineBreak
    }
    const start = text.length
    text += sourceOfPart(disk, part)
    return { ...part, start, end: text.length }
  })
  if (parts.length) text += groups.length ? body.slice(groups[groups.length - 1].end) : lineBreak
  // A horizontal line at the very start must not turn into the fence of front matter, and the first words must not become part of it.
  if (!parts.length || (splitFrontMatter(fm + text).fm === fm && (!fm || /[\r\n]$/.test(fm)))) return { body: text, placed }
  for (const part of placed) {
    part.start += lineBreak.length
    part.end += lineBreak.length
  }
  return { body: lineBreak + text, placed }
}

export const hasRoom = (gap: string): boolean => /\n[ \t]*\n/.test(gap.replace(/\r\n?/g, '\n'))

/** The line break that a group uses, or else the file's. */
export function lineBreakOf({ text, body }: DiskState, group?: SourceGroup): string {
  const own = group && /\r\n?|\n/.exec(body.slice(group.start, group.end))
  return (own ?? /\r\n?|\n/.exec(text))?.[0] ?? '\n'
}
