import type { Node } from '@milkdown/kit/prose/model'
import { sameKeys, sameMeaning } from './block-keys.ts'
import type { BodyAnalysis, DiskBlock, DiskState, SourceGroup } from './disk-state.ts'
import { markedApart } from './list-text.ts'
import { breakOf, hasRoom, joinParts, partsOf, type Part, type PlacedPart, sourceOfPart, tailOf } from './parts.ts'
import { createRewriter } from './rewrite-block.ts'
import type { Reader } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'

/** How many neighbours of what was changed are tried without writing them as well. Each try reads what lies around all of them. */
const NEIGHBOURS_SPARED = 12

/** How the last text to save came about. */
export interface SpliceRecord {
  note: string
  /** Blocks whose source was kept, and blocks that were written. */
  preserved: number
  serialized: number
}

type Spliced = { analysis: BodyAnalysis; record: SpliceRecord }

/**
 * Makes the text to save out of the file's own source and what the person changed. What is taken back is written again as it was in
 * one of the texts that others wrote, the newest first.
 */
export function createSplicer(editor: SyncEditor, reader: Reader, textsOfOthers: readonly DiskState[]) {
  const { firstDraft, minimized, rewrite, writeAnew } = createRewriter(editor, reader, textsOfOthers)

  /**
   * The text to save for some blocks, over the file they were last in step with. Blocks that are as they were keep their source, and
   * the others are written. Whether all of it reads as the blocks is only known of the whole text: where it doesn't, more is written.
   */
  function splice(disk: DiskState, blocks: readonly Node[]): Spliced {
    const whole = (analysis: BodyAnalysis, note: string): Spliced => ({
      analysis,
      record: { note, preserved: blocks.length, serialized: 0 },
    })
    const spliced = (analysis: BodyAnalysis, parts: readonly Part[], note: string): Spliced => {
      const serialized = parts.filter((part) => part.nodes.length && isWritten(part)).length
      return { analysis, record: { note, preserved: blocks.length - serialized, serialized } }
    }
    const nodesOf = ({ nodes }: DiskState) => nodes.map(({ node }) => node)
    if (sameKeys(blocks, nodesOf(disk))) return whole(disk, 'unchanged')
    const [newest] = textsOfOthers
    if (newest?.fm === disk.fm && sameKeys(blocks, nodesOf(newest))) return whole(newest, 'as it was')

    // Mostly the first draft reads right, which is then found out together with what stands around it.
    const likely = apartFromLists(disk, partsOf(disk, blocks, inBreaksOf(disk, firstDraft)), isNewNeighbour)
    const quick = settle(disk, joinParts(disk, likely, { isRoomy: false }), true)
    if (quick) return spliced(quick, likely, 'spliced')

    const rewritten = partsOf(disk, blocks, inBreaksOf(disk, rewrite)).map((part) => withTailApart(disk, part))
    const sure = apartFromLists(disk, rewritten, isNewNeighbour)
    const close = settle(disk, joinParts(disk, sure, { isRoomy: false }))
    if (close) return spliced(close, sure, 'spliced')

    // Something reads on into its neighbour: part them with blank lines, and then write the neighbours as well.
    const parted = apartFromLists(disk, sure, (part, before) => isWritten(part) || isWritten(before))
    const roomy = joinParts(disk, parted, { isRoomy: true })
    const apart = settle(disk, roomy)
    if (apart) return spliced(apart, parted, 'spliced with more room')
    const beside = withNeighbours(disk, parted)
    if (beside) return spliced(beside.analysis, beside.parts, 'spliced with neighbours')
    return spliced(readBody(disk, roomy.body), parted, 'reads differently')
  }

  /** Gives lists that would go on in the list before them other marks, where `isClose` says that the two may not have stood together. */
  const apartFromLists = (disk: DiskState, parts: readonly Part[], isClose: (part: Part, before: Part) => boolean): Part[] =>
    parts.map((part, i) => {
      const before = parts[i - 1]
      return before && fuses(before, part) && isClose(part, before)
        ? { ...part, text: markedApart(sourceOfPart(disk, part), sourceOfPart(disk, before), editor) }
        : part
    })

  /** Writes what stands beside changed parts as well, but no more of it than it takes for all to read right. */
  function withNeighbours(disk: DiskState, parts: readonly Part[]): { analysis: BodyAnalysis; parts: Part[] } | undefined {
    const neighbours = new Map<number, Part>()
    const write = inBreaksOf(disk, writeAnew)
    parts.forEach((part, i) => {
      const [node] = part.nodes
      if (isWritten(part) || part.nodes.length !== 1 || !isBesideChange(parts, i)) return
      neighbours.set(i, { ...part, text: write(node) + tailOf(disk, part.group) })
    })
    const attempt = () => {
      const tried = parts.map((part, i) => neighbours.get(i) ?? part)
      const analysis = settle(disk, joinParts(disk, tried, { isRoomy: true }))
      return analysis && { analysis, parts: tried }
    }
    let best = attempt()
    if (!best || neighbours.size < 2) return best
    // Mostly a single one of them is in the way, as code is that is only indented: the others keep their source.
    for (const [i, neighbour] of Array.from(neighbours).slice(0, NEIGHBOURS_SPARED)) {
      neighbours.delete(i)
      const without = attempt()
      if (without) best = without
      else neighbours.set(i, neighbour)
    }
    return best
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
      const known = isWritten(part) ? undefined : part.group?.parsed
      if (known && known !== parsed && !sameKeys(parsed ?? [], known)) return undefined
      if (isStrict && isWritten(part) && !sameMeaning(parsed ?? [], part.nodes)) return undefined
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

const isWritten = ({ text }: Part) => text !== undefined

/** Whether a part does not follow the one before it in the file as well. */
const isNewNeighbour = (part: Part, before: Part) => part.group?.index !== (before.group?.index ?? -2) + 1

/** Whether a part stands beside one that was written, or that stood elsewhere in the file. */
const isBesideChange = (parts: readonly Part[], i: number) =>
  (i > 0 && (isWritten(parts[i - 1]) || isNewNeighbour(parts[i], parts[i - 1]))) ||
  (i < parts.length - 1 && (isWritten(parts[i + 1]) || isNewNeighbour(parts[i + 1], parts[i])))

/** Whether two parts are lists that would read as one. */
function fuses(one: Part, other: Part): boolean {
  const type = one.nodes.at(-1)?.type
  return !!type?.name.endsWith('_list') && type === other.nodes[0]?.type
}

/** A definition right behind a block that has become words would be read as more of them. */
function withTailApart(disk: DiskState, part: Part): Part {
  const tail = isWritten(part) ? tailOf(disk, part.group) : ''
  const isClose = part.nodes.length > 0 && tail && !hasRoom(/^\s*/.exec(tail)?.[0] ?? '')
  return isClose ? { ...part, text: `${part.text?.slice(0, -tail.length)}${breakOf(disk)}${tail}` } : part
}

/** Has a writer use the line breaks of the group in whose place it writes, or else of the file. */
const inBreaksOf =
  (disk: DiskState, write: (block: Node, disk: DiskState, group: SourceGroup | undefined) => string) =>
  (block: Node, group?: SourceGroup): string =>
    write(block, disk, group).replaceAll('\n', breakOf(disk, group))
