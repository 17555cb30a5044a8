import type { Node } from '@milkdown/kit/prose/model'
import { sameMeaning } from './block-keys.ts'
import { carryOver, carryOverNames } from './carry-over.ts'
import type { DiskState, SourceGroup } from './disk-state.ts'
import { escapeSites, withoutEscapes } from './escapes.ts'
import { type Carry, splicedList } from './list-text.ts'
import { sourceOfBlock } from './parts.ts'
import { lineStart, type Reader } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'
import { writtenBlock } from './written-blocks.ts'

// The editor writes a block in a way of its own, with other marks, wraps and backslashes than the file has. So a changed block is
// written twice, as it was and as it is, and only the difference between the two is carried over into the block's source. What comes
// of that may read differently, above all where the change meets something that only the source has. Each way of doing it is a
// draft, and the first that reads as the block is taken.

/** Above this length, a changed block is not tried in every way. */
const LONG_TEXT = 4000

/** `reader` reads drafts. What is taken back is written again as it was in one of the texts that others wrote, the newest first. */
export function createRewriter(editor: SyncEditor, reader: Reader, textsOfOthers: readonly DiskState[]) {
  const write = (blocks: readonly Node[]) => editor.serialize(blocks).replace(/\n+$/, '')
  /** The text without the backslashes that it reads the same without. */
  const minimized = (text: string, blocks: readonly Node[], context: string) =>
    text.includes('\\')
      ? withoutEscapes(text, blocks, escapeSites(text, editor.parseTree(text)), (trial) => reader.nodesForSlice(trial, context, false))
      : text
  const readsAs = (text: string, block: Node, context: string) => {
    const found = reader.nodesForSlice(text, context, false)
    return !!found && sameMeaning(found, [block])
  }

  /** The drafts of a changed block, the closest to the source it had first. None is known to read right. */
  function* drafts(block: Node, disk: DiskState, group: SourceGroup | undefined): Generator<string, undefined> {
    const taken = textsOfOthers.map((state) => sourceOfBlock(state, block)).find((source) => source !== undefined)
    if (taken !== undefined) yield taken.replace(/\r\n?/g, '\n')
    const old = group?.size === 1 ? disk.nodes[group.first].node : undefined
    if (!group || !old) return undefined

    const source = disk.body.slice(lineStart(disk.body, group.start), group.ownEnd).replace(/\r\n?/g, '\n')
    // White space behind the last words is not there to type behind.
    const text = old.isTextblock && !old.type.spec.code ? source.replace(/[ \t]+$/, '') : source
    const list = { block, old, text, items: group.items, parse: (markdown: string) => editor.parseTree(markdown) }
    const plainly = (blocks: readonly Node[]) => minimized(write(blocks), blocks, disk.context)

    /** The draft without the backslashes that are new in it, and then with those of them that it needs. */
    function* sparing(draft: string | undefined) {
      if (draft === undefined) return
      const escapes = newEscapes(draft, text, editor)
      yield escapes.reduceRight((left, site) => left.slice(0, site) + left.slice(site + 1), draft)
      if (escapes.length) yield withoutEscapes(draft, [block], escapes, (trial) => reader.nodesForSlice(trial, disk.context, false))
    }

    const ways = [
      { writing: write, joint: 'behind' },
      { writing: write, joint: 'ahead' },
      { writing: plainly, joint: 'behind' },
      { writing: plainly, joint: 'ahead' },
      { writing: plainly, joint: 'lines' },
    ] as const
    // Which backslashes a text can do without is found by reading it again and again.
    for (const { joint, writing } of text.length > LONG_TEXT ? ways.slice(0, 2) : ways) {
      for (const over of text.includes('[') ? [carryOver, carryOverNames] : [carryOver]) {
        const carry: Carry = (before, now, own) => over(before, now, own, joint)
        yield* sparing(splicedList({ ...list, carry, write: writing }))
        const [before, now] = [writtenBlock(old, old) ?? old, block].map((one) => indentedCode(one, old, text) ?? writing([one]))
        yield* sparing(carry(before, now, text))
      }
    }
    const withItemsAnew = splicedList({ ...list, carry: undefined, write: plainly })
    if (withItemsAnew !== undefined) yield withItemsAnew
    return undefined
  }

  /** The first draft of a changed block, which mostly reads right. */
  const firstDraft = (block: Node, disk: DiskState, group: SourceGroup | undefined): string =>
    drafts(block, disk, group).next().value ?? rewrite(block, disk, group)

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

  /** The source of a block of which nothing is kept. */
  const writeAnew = (block: Node, { context }: DiskState) => minimized(write([block]), [block], context)

  return { firstDraft, minimized, rewrite, writeAnew }
}

/** How a block is written whose source is code that is only indented. The editor would put fences around it. */
function indentedCode(block: Node, old: Node, source: string): string | undefined {
  const indent = old.type.spec.code && block.type === old.type ? /^(?: {4}|\t)/.exec(source)?.[0] : undefined
  return indent && block.textContent.replace(/^(?=.)/gm, indent)
}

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
