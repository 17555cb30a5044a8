import type { Node } from '@milkdown/kit/prose/model'
import { sameKeys, sameMeaning } from './block-keys.ts'
import type { BodyAnalysis, DiskBlock, DiskState, SourceGroup } from './disk-state.ts'
import { keepsEscapes } from './escapes.ts'
import { markedApart } from './list-text.ts'
import { lineBreakOf, hasRoom, joinParts, savedParts, type Part, type PlacedPart, sourceOfPart, groupTailOf } from './parts.ts'
import { createRewriter } from './rewrite-block.ts'
import type { Reader } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'

/**
 * How many neighbours of a change are tested one by one for whether they can keep their source. Each test parses the text around all of
 * them.
 */
const NEIGHBOURS_SPARED = 12

/**
 * Makes the text to save from the file's own source and the person's changes. If the person restores something, its exact text is taken
 * from the versions by other writers, newest first. `onFailure` is told once if a changed block could only be written without its formatting.
 */
export function createSplicer(
  editor: SyncEditor,
  reader: Reader,
  textsOfOthers: readonly DiskState[],
  onFailure: (cause: unknown) => void,
) {
  const { firstDraft, minimized, rewrite, writeAnew } = createRewriter(editor, reader, textsOfOthers)
  let hasFailed = false

  /**
   * The text to save for the blocks, based on the file that they were last in sync with. Unchanged blocks keep their source. Only the whole
   * text shows whether everything is parsed correctly. If it isn't, more blocks are rewritten.
   */
  function splice(disk: DiskState, blocks: readonly Node[]): BodyAnalysis {
    const nodesOf = ({ nodes }: DiskState) => nodes.map(({ node }) => node)
    if (sameKeys(blocks, nodesOf(disk))) return disk
    const [newest] = textsOfOthers
    if (newest?.fm === disk.fm && sameKeys(blocks, nodesOf(newest))) return newest

    // The first drafts are usually right, so check all of them at once together with their surroundings.
    const likely = apartFromLists(disk, savedParts(disk, blocks, inBreaksOf(disk, firstDraft)), isNewNeighbour)
    const quick = settle(disk, joinParts(disk, likely, { isRoomy: false }), true)
    if (quick) return quick

    const rewritten = savedParts(disk, blocks, inBreaksOf(disk, rewrite)).map((part) => withTailApart(disk, part))
    const sure = apartFromLists(disk, rewritten, isNewNeighbour)
    const close = settle(disk, joinParts(disk, sure, { isRoomy: false }))
    if (close) return close

    // Some block runs into its neighbour. Separate them with blank lines, and if that isn't enough, rewrite the neighbours too.
    const parted = apartFromLists(disk, sure, (part, before) => isWritten(part) || isWritten(before))
    const roomy = joinParts(disk, parted, { isRoomy: true })
    return settle(disk, roomy) ?? withNeighbours(disk, parted) ?? readBody(disk, roomy.body)
  }

  /** Like `splice`. A fault of ours in one block must not keep all others from being saved, so that block is written as plain text. */
  function safeSplice(disk: DiskState, blocks: readonly Node[]): BodyAnalysis {
    try {
      return splice(disk, blocks)
    } catch (cause) {
      const parts = savedParts(disk, blocks, inBreaksOf(disk, writeAtAll))
      const analysis = readBody(disk, joinParts(disk, parts, { isRoomy: true }).body)
      if (!hasFailed) onFailure(cause)
      hasFailed = true
      return analysis
    }
  }

  function writeAtAll(block: Node): string {
    try {
      return editor.serialize([block]).replace(/\n+$/, '')
    } catch {
      return block.textBetween(0, block.content.size, '\n\n', ' ')
    }
  }

  /**
   * Gives a list other markers if it would merge with the list before it. `isClose` tells which pairs may not have been neighbours before.
   */
  const apartFromLists = (disk: DiskState, parts: readonly Part[], isClose: (part: Part, before: Part) => boolean): Part[] =>
    parts.map((part, i) => {
      const before = parts[i - 1]
      return before && fuses(before, part) && isClose(part, before)
        ? { ...part, text: markedApart(sourceOfPart(disk, part), sourceOfPart(disk, before), editor) }
        : part
    })

  /** Also rewrites the neighbours of changed parts, but only as many as needed for everything to be parsed correctly. */
  function withNeighbours(disk: DiskState, parts: readonly Part[]): BodyAnalysis | undefined {
    const neighbours = new Map<number, Part>()
    const write = inBreaksOf(disk, writeAnew)
    parts.forEach((part, i) => {
      const [node] = part.nodes
      if (isWritten(part) || part.nodes.length !== 1 || !isBesideChange(parts, i)) return
      neighbours.set(i, { ...part, text: write(node) + groupTailOf(disk, part.group) })
    })
    const attempt = () => {
      const tried = parts.map((part, i) => neighbours.get(i) ?? part)
      return settle(disk, joinParts(disk, tried, { isRoomy: true }))
    }
    let best = attempt()
    if (!best || neighbours.size < 2) return best
    // Usually only one of them causes the problem, for example indented code. The others can keep their source.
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
   * Parses a text to save and pairs it with the document's own blocks. A block that Markdown can't express stays as it is while the editor
   * is open, unless `isStrict` is set. Returns undefined if a block is parsed incorrectly or runs into the next one.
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
      if (isStrict && isWritten(part) && !(sameMeaning(parsed ?? [], part.nodes) && keepsEscapes(parsed ?? [], part.nodes)))
        return undefined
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

  return { minimized, splice: safeSplice }
}

const isWritten = ({ text }: Part) => text !== undefined

/** Whether a part didn't follow the previous one in the file. */
const isNewNeighbour = (part: Part, before: Part) => part.group?.index !== (before.group?.index ?? -2) + 1

/** Whether a part is next to one that was rewritten or has moved. */
const isBesideChange = (parts: readonly Part[], i: number) =>
  (i > 0 && (isWritten(parts[i - 1]) || isNewNeighbour(parts[i], parts[i - 1]))) ||
  (i < parts.length - 1 && (isWritten(parts[i + 1]) || isNewNeighbour(parts[i + 1], parts[i])))

/** Whether two parts are lists that would read as one. */
function fuses(one: Part, other: Part): boolean {
  const type = one.nodes.at(-1)?.type
  return !!type?.name.endsWith('_list') && type === other.nodes[0]?.type
}

/** A definition right after a block that is now plain text would be parsed as more of that text. */
function withTailApart(disk: DiskState, part: Part): Part {
  const tail = isWritten(part) ? groupTailOf(disk, part.group) : ''
  const isClose = part.nodes.length > 0 && tail && !hasRoom(/^\s*/.exec(tail)?.[0] ?? '')
  return isClose ? { ...part, text: `${part.text?.slice(0, -tail.length)}${lineBreakOf(disk)}${tail}` } : part
}

/** Makes a writer use the line breaks of the group that it replaces, or else the file's. */
const inBreaksOf =
  (disk: DiskState, write: (block: Node, disk: DiskState, group: SourceGroup | undefined) => string) =>
  (block: Node, group?: SourceGroup): string =>
    write(block, disk, group).replaceAll('\n', lineBreakOf(disk, group))
