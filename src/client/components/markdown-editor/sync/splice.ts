import type { Node } from '@milkdown/kit/prose/model'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { keyOf, sameKeys, sameMeaning } from './block-keys.ts'
import { carryOver, carryOverNames } from './carry-over.ts'
import type { BodyAnalysis, DiskBlock, DiskState, SourceGroup } from './disk-state.ts'
import { escapeSites, withoutEscapes } from './escapes.ts'
import { lcsMatch } from './lcs.ts'
import { type Carry, markedApart, splicedList } from './list-text.ts'
import { areAlike } from './plan-merge.ts'
import { lineStart, type Reader } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'
import { writtenBlock } from './written-blocks.ts'

/** How many neighbours of what was changed are tried without writing them as well. Each try reads what lies around all of them. */
const NEIGHBOURS_SPARED = 12

/** Above this length, a changed block is not tried in every way. */
const LONG_TEXT = 4000

/** How the last text to save came about. */
export interface SpliceRecord {
  note: string
  /** Blocks whose source was kept, and blocks that were written. */
  preserved: number
  serialized: number
}

/** A part of the text to save: a group of the file, or a block that was written, perhaps in a group's place. */
interface Part {
  nodes: readonly Node[]
  group: SourceGroup | undefined
  /** What was written. Without it the group's source stands as it is. */
  text: string | undefined
}

/** A part with its place in the text. */
interface PlacedPart extends Part {
  start: number
  end: number
}

/**
 * Makes the text to save out of the file's own source and what the person changed. What is taken back is written again as it was in
 * one of the texts that others wrote, the newest first.
 */
export function createSplicer(editor: SyncEditor, reader: Reader, textsOfOthers: readonly DiskState[]) {
  const readsAs = (text: string, block: Node, context: string) => {
    const found = reader.nodesForSlice(text, context, false)
    return !!found && sameMeaning(found, [block])
  }
  const minimized = (text: string, blocks: readonly Node[], context: string) =>
    text.includes('\\')
      ? withoutEscapes(text, blocks, escapeSites(text, editor.parseTree(text)), (trial) => reader.nodesForSlice(trial, context, false))
      : text
  const write = (blocks: readonly Node[]) => editor.serialize(blocks).replace(/\n+$/, '')

  /** The drafts of a changed block, the closest to the source it had first. None is known to read right. */
  function* drafts(block: Node, disk: DiskState, group: SourceGroup | undefined): Generator<string, undefined> {
    const taken = textsOfOthers.map((state) => sourceOfBlock(state, block)).find((source) => source !== undefined)
    if (taken !== undefined) yield taken.replace(/\r\n?/g, '\n')
    const old = group?.size === 1 ? disk.nodes[group.first].node : undefined
    if (!group || !old) return undefined
    const source = disk.body.slice(lineStart(disk.body, group.start), group.ownEnd).replace(/\r\n?/g, '\n')
    // White space behind the last words is not there to type behind.
    const text = old.isTextblock && !old.type.spec.code ? source.replace(/[ \t]+$/, '') : source
    const indent = old.type.spec.code ? /^(?: {4}|\t)/.exec(text)?.[0] : undefined
    const list = { block, old, text, items: group.items, parse: (markdown: string) => editor.parseTree(markdown) }
    const plainly = (blocks: readonly Node[]) => minimized(write(blocks), blocks, disk.context)
    const ways = [
      [write, 'behind'],
      [write, 'ahead'],
      [plainly, 'behind'],
      [plainly, 'ahead'],
      [plainly, 'lines'],
    ] as const
    // Which backslashes a text can do without is found by reading it again and again.
    for (const [writing, joint] of text.length > LONG_TEXT ? ways.slice(0, 2) : ways) {
      const textOf = (one: Node) => (indent && one.type === old.type ? one.textContent.replace(/^(?=.)/gm, indent) : writing([one]))
      for (const over of text.includes('[') ? [carryOver, carryOverNames] : [carryOver]) {
        const carry: Carry = (from, to, own) => over(from, to, own, joint)
        const whole = () => carry(textOf(writtenBlock(old, old) ?? old), textOf(block), text)
        for (const draft of [() => splicedList({ ...list, carry, write: writing }), whole]) {
          const carried = draft()
          if (carried === undefined) continue
          const escapes = newEscapes(carried, text, editor)
          yield escapes.reduceRight((left, site) => left.slice(0, site) + left.slice(site + 1), carried)
          if (escapes.length) yield withoutEscapes(carried, [block], escapes, (trial) => reader.nodesForSlice(trial, disk.context, false))
        }
      }
    }
    const anew = splicedList({ ...list, carry: undefined, write: plainly })
    if (anew !== undefined) yield anew
    return undefined
  }

  /** The source of a changed block, as close to the one it had as reads right. */
  function rewrite(block: Node, disk: DiskState, group: SourceGroup | undefined): string {
    const { context } = disk
    let closest: string | undefined
    for (const draft of drafts(block, disk, group)) {
      if (readsAs(draft, block, context)) return draft
      closest ??= draft
    }
    const written = write([block])
    if (closest === undefined || !group || readsAs(written, block, context)) return minimized(written, [block], context)
    // Markdown has no words for the block: then the least change, unless it says less than the serializer can.
    const saying = (trial: string) => reader.nodesForSlice(trial, context, false) ?? []
    const wasSaid = sameMeaning(group.parsed ?? [], [disk.nodes[group.first].node])
    return !wasSaid || sameMeaning(saying(closest), saying(written)) ? closest : written
  }

  /** The text to save for some blocks, over the file they were last in step with. */
  function splice(disk: DiskState, blocks: readonly Node[]): { analysis: BodyAnalysis; record: SpliceRecord } {
    const same = blocks.length === disk.nodes.length && blocks.every((block, i) => keyOf(block) === keyOf(disk.nodes[i].node))
    if (same) return { analysis: disk, record: { note: 'unchanged', preserved: blocks.length, serialized: 0 } }
    const [newest] = textsOfOthers
    const isTakenBack =
      newest?.fm === disk.fm &&
      sameKeys(
        blocks,
        newest.nodes.map(({ node }) => node),
      )
    if (isTakenBack) return { analysis: newest, record: { note: 'as it was', preserved: blocks.length, serialized: 0 } }

    const lineBreak = breakOf(disk)
    const inFile = (text: string, group?: SourceGroup) => text.replaceAll('\n', group ? breakOf(disk, group) : lineBreak)
    // Mostly the first draft reads right, which is then found out together with what stands around it.
    let parts = partsOf(disk, blocks, (block, group) => {
      const { value } = drafts(block, disk, group).next()
      return inFile(value ?? rewrite(block, disk, group), group)
    })
    const record = (note: string): SpliceRecord => {
      const serialized = parts.filter((part) => part.nodes.length && part.text !== undefined).length
      return { note, preserved: blocks.length - serialized, serialized }
    }
    const partLists = (isLikely: (part: Part, before: Part) => boolean) =>
      parts.map((part, i) => {
        const before = parts[i - 1]
        return before && fuses(before, part) && isLikely(part, before)
          ? { ...part, text: markedApart(sourceOf(disk, part), sourceOf(disk, before), editor) }
          : part
      })
    const isNew = (part: Part, before: Part) => part.group?.index !== (before.group?.index ?? -2) + 1
    parts = partLists(isNew)
    const quick = settle(disk, joined(disk, parts, lineBreak, false), true)
    if (quick) return { analysis: quick, record: record('spliced') }

    parts = partsOf(disk, blocks, (block, group) => inFile(rewrite(block, disk, group), group)).map((part) => {
      // A definition right behind a block that has become words would be read as more of them.
      const tail = part.text === undefined ? '' : tailOf(disk, part.group)
      const isClose = part.nodes.length > 0 && tail && !hasRoom(/^\s*/.exec(tail)?.[0] ?? '')
      return isClose ? { ...part, text: `${part.text?.slice(0, -tail.length)}${lineBreak}${tail}` } : part
    })
    parts = partLists(isNew)
    const close = settle(disk, joined(disk, parts, lineBreak, false))
    if (close) return { analysis: close, record: record('spliced') }
    // Something reads on into its neighbour: part them with blank lines, and then write the neighbours as well.
    parts = partLists((part, before) => part.text !== undefined || before.text !== undefined)
    const roomy = joined(disk, parts, lineBreak, true)
    const apart = settle(disk, roomy)
    if (apart) return { analysis: apart, record: record('spliced with more room') }
    const isEdge = (i: number) =>
      [parts[i - 1], parts[i + 1]].some((next) => next?.text !== undefined) ||
      (i > 0 && isNew(parts[i], parts[i - 1])) ||
      (i < parts.length - 1 && isNew(parts[i + 1], parts[i]))
    const kept = parts
    const neighbours = new Map<number, Part>()
    parts.forEach((part, i) => {
      const [node] = part.nodes
      if (part.text !== undefined || part.nodes.length !== 1 || !isEdge(i)) return
      neighbours.set(i, { ...part, text: inFile(minimized(write([node]), [node], disk.context)) + tailOf(disk, part.group) })
    })
    const settled = () => settle(disk, joined(disk, (parts = kept.map((part, i) => neighbours.get(i) ?? part)), lineBreak, true))
    let analysis = settled()
    // Mostly a single one of them is in the way, as code is that is only indented: the others keep their source.
    for (const [i, neighbour] of analysis && neighbours.size > 1 ? Array.from(neighbours).slice(0, NEIGHBOURS_SPARED) : []) {
      neighbours.delete(i)
      const without = settled()
      if (without) analysis = without
      else neighbours.set(i, neighbour)
    }
    parts = kept.map((part, i) => neighbours.get(i) ?? part)
    return analysis
      ? { analysis, record: record('spliced with neighbours') }
      : { analysis: readBody(disk, roomy.body), record: record('reads differently') }
  }

  const readBody = (disk: DiskState, body: string) => reader.patchBody(disk, body) ?? reader.analyzeBody(body)

  /**
   * What a text to save reads as, with the document's own blocks. What Markdown has no words for stays the block it was while the
   * editor is open, unless every block has to read right. Nothing when one does not, or when a part reads on into the next.
   */
  function settle(disk: DiskState, { body, placed }: { body: string; placed: PlacedPart[] }, isStrict = false): BodyAnalysis | undefined {
    let read: BodyAnalysis
    try {
      read = readBody(disk, body)
    } catch {
      return undefined
    }
    if (isStrict && read.context !== disk.context) return undefined
    const groups: SourceGroup[] = []
    const nodes: DiskBlock[] = []
    let at = 0
    const add = (group: SourceGroup, own: readonly Node[]) => {
      const first = group.size ? nodes.length : -1
      const settled = group.index === groups.length && group.first === first ? group : { ...group, index: groups.length, first }
      groups.push(settled)
      for (const node of own) nodes.push({ node, group: settled })
    }
    for (const part of placed) {
      if (!part.nodes.length) continue
      while (at < read.groups.length && !read.groups[at].size && read.groups[at].start < part.start) add(read.groups[at++], [])
      const from = at
      while (at < read.groups.length && read.groups[at].start < part.end) at++
      const found = read.groups.slice(from, at)
      const last = found.at(-1)
      if (!last || found[0].start < part.start || last.ownEnd > part.end) return undefined
      const parsed = found.length === 1 ? found[0].parsed : found.flatMap((group) => group.parsed ?? [])
      const known = part.text === undefined ? part.group?.parsed : undefined
      if (known && known !== parsed && !sameKeys(parsed ?? [], known)) return undefined
      if (isStrict && part.text !== undefined && !sameMeaning(parsed ?? [], part.nodes)) return undefined
      if (found.length === 1 && found[0].size === part.nodes.length) add(found[0], part.nodes)
      else if (part.nodes.length > 1) return undefined
      else {
        const [{ start }] = found
        add({ ...last, start, parsed, items: undefined, defs: found.flatMap((group) => group.defs), size: 1 }, part.nodes)
      }
    }
    while (at < read.groups.length && !read.groups[at].size) add(read.groups[at++], [])
    return at === read.groups.length ? { ...read, groups, nodes: nodes.length ? nodes : read.nodes } : undefined
  }

  return { minimized, splice }
}

/** The parts that the text to save consists of, in order. */
function partsOf(disk: DiskState, blocks: readonly Node[], rewrite: (block: Node, group: SourceGroup | undefined) => string): Part[] {
  const { body, groups, nodes } = disk
  const matches = lcsMatch(
    blocks.map(keyOf),
    nodes.map((block) => keyOf(block.node)),
  )
  // A group that reads as several blocks is kept whole or not at all.
  for (let i = 0; i < matches.length; i++) {
    const group = nodes[matches[i]]?.group
    if (!group || group.size === 1) continue
    let run = 0
    while (run < group.size && matches[i + run] === group.first + run) run++
    if (run < group.size) matches[i] = -1
    else i += run - 1
  }

  const parts: Part[] = []
  /** What travels with a removed block stays: others may refer to it. */
  const remove = (group: SourceGroup) => {
    const tail = group.size ? body.slice(group.ownEnd, group.end).trimStart() : undefined
    if (tail !== '') parts.push({ nodes: [], group, text: tail })
  }
  let at = 0
  let place = 0
  while (place <= blocks.length) {
    const from = place
    while (place < blocks.length && !nodes[matches[place]]?.group) place++
    const kept = place < blocks.length ? nodes[matches[place]].group : undefined
    const limit = kept?.index ?? groups.length
    const changed = blocks.slice(from, place).filter((block) => writtenBlock(block))
    const places = counterparts(changed, groups.slice(at, limit), disk)
    for (const block of changed) {
      const group = places.get(block)
      while (group && at < group.index) remove(groups[at++])
      if (group) at++
      // A block that was moved or copied brings its source along.
      const source = group ? undefined : sourceOfBlock(disk, block)
      const text = source ?? rewrite(writtenBlock(block, group && nodes[group.first]?.node) ?? block, group)
      parts.push({ nodes: [block], group, text: text + tailOf(disk, group) })
    }
    while (at < limit) remove(groups[at++])
    if (!kept) break
    parts.push({ nodes: blocks.slice(place, place + kept.size), group: kept, text: undefined })
    at = limit + 1
    place += kept.size
  }
  return parts
}

/** How a text has a block that reads the same. */
function sourceOfBlock({ body, nodes }: BodyAnalysis, block: Node): string | undefined {
  const key = keyOf(block)
  const group = nodes.find(({ node }) => node === block || keyOf(node) === key)?.group
  return group?.size === 1 ? body.slice(lineStart(body, group.start), group.ownEnd) : undefined
}

/** Which group each changed block takes the place of. */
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

/** What travels with a group's own block. */
const tailOf = ({ body }: DiskState, group: SourceGroup | undefined) => (group ? body.slice(group.ownEnd, group.end) : '')

const sourceOf = ({ body }: DiskState, { text, group }: Part) => text ?? (group ? body.slice(lineStart(body, group.start), group.end) : '')

/** Whether two parts are lists that would read as one. */
function fuses(one: Part, other: Part): boolean {
  const type = one.nodes.at(-1)?.type
  return !!type?.name.endsWith('_list') && type === other.nodes[0]?.type
}

/** Puts the parts together, with the file's own blank lines wherever there are any to keep. */
function joined(disk: DiskState, parts: readonly Part[], lineBreak: string, isRoomy: boolean) {
  const { body, groups, fm } = disk
  const used = new Set<number>()
  const gapAfter = (index: number) => body.slice(groups[index].end, lineStart(body, groups[index + 1].start))
  /** The blank lines behind a group, unless they stand somewhere already. */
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
    text += sourceOf(disk, part)
    return { ...part, start, end: text.length }
  })
  if (parts.length) text += groups.length ? body.slice(groups[groups.length - 1].end) : lineBreak
  // A line across the page at the very start must not become the fence of front matter, nor the first words a part of it.
  if (!parts.length || (splitFrontMatter(fm + text).fm === fm && (!fm || /[\r\n]$/.test(fm)))) return { body: text, placed }
  for (const part of placed) {
    part.start += lineBreak.length
    part.end += lineBreak.length
  }
  return { body: lineBreak + text, placed }
}

const hasRoom = (gap: string) => /\n[ \t]*\n/.test(gap.replace(/\r\n?/g, '\n'))

/** The places of the backslashes that a text has and the one before it had not. */
function newEscapes(text: string, before: string, editor: SyncEditor): number[] {
  const shorter = Math.min(text.length, before.length)
  let start = 0
  while (start < shorter && text[start] === before[start]) start++
  let end = 0
  while (end < shorter - start && text.at(-1 - end) === before.at(-1 - end)) end++
  if (!text.slice(start, text.length - end).includes('\\')) return []
  return escapeSites(text, editor.parseTree(text)).filter((site) => site >= start && site < text.length - end)
}

/** The line break that a group is written with, or else the file. */
function breakOf({ text, body }: DiskState, group?: SourceGroup): string {
  const own = group && /\r\n?|\n/.exec(body.slice(group.start, group.end))
  return (own ?? /\r\n?|\n/.exec(text))?.[0] ?? '\n'
}
