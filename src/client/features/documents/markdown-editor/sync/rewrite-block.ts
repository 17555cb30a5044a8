import type { Node } from '@milkdown/kit/prose/model'
import { isEmptyLine, sameMeaning } from './block-keys.ts'
import { carryOver, carryOverNames } from './carry-over.ts'
import type { DiskState, SourceGroup } from './disk-state.ts'
import { escapeSites, keepsEscapes, withoutEscapes } from './escapes.ts'
import { type Carry, splicedList } from './list-text.ts'
import { sourceOfBlock } from './parts.ts'
import { lineStart, type Reader } from './source-groups.ts'
import type { SyncEditor } from './sync-editor.ts'
import { writtenBlock } from './written-blocks.ts'

// The editor serializes a block in its own style, with other markers, line breaks and backslashes than the file. So a changed block is
// serialized twice, before and after the change, and only the difference is applied to its source. The result may be parsed differently,
// above all if the change touches something that only the source has. There are several ways to do it, each of which gives a draft. The
// first draft that is parsed as the block is used.

/** For longer blocks, only some of the ways are tried. */
const LONG_TEXT = 4000

/** `reader` parses drafts. If the person restores something, its exact text is taken from the versions by other writers, newest first. */
export function createRewriter(editor: SyncEditor, reader: Reader, textsOfOthers: readonly DiskState[]) {
  const write = (blocks: readonly Node[]) => editor.serialize(blocks).replace(/\n+$/, '')
  /** Removes backslashes without which the text reads the same. */
  const minimized = (text: string, blocks: readonly Node[], context: string) =>
    text.includes('\\')
      ? withoutEscapes(text, blocks, sitesIn(text, blocks, context), (trial) => reader.nodesForSlice(trial, context, false))
      : text
  const sitesIn = (text: string, blocks: readonly Node[], context: string) => {
    const { start, tree } = reader.treeOf(text, context)
    return escapeSites(tree, start, blocks)
  }
  const readsAs = (text: string, block: Node, context: string) => {
    const found = reader.nodesForSlice(text, context, false)
    return !!found && sameMeaning(found, [block]) && keepsEscapes(found, [block])
  }

  /** The drafts of a changed block, closest to its old source first. The caller must check which one is parsed correctly. */
  function* drafts(block: Node, disk: DiskState, group: SourceGroup | undefined): Generator<string, undefined> {
    const taken = textsOfOthers.map((state) => sourceOfBlock(state, block)).find((source) => source !== undefined)
    if (taken !== undefined) yield taken.replace(/\r\n?/g, '\n')
    const old = group?.size === 1 ? disk.nodes[group.first].node : undefined
    if (!group || !old || isEmptyLine(old)) return undefined

    const source = disk.body.slice(lineStart(disk.body, group.start), group.ownEnd).replace(/\r\n?/g, '\n')
    // Text typed at the end of a line must not go after its trailing white space.
    const text = old.isTextblock && !old.type.spec.code ? source.replace(/[ \t]+$/, '') : source
    const list = { block, old, text, items: group.items, parse: (markdown: string) => editor.parseTree(markdown) }
    const plainly = (blocks: readonly Node[]) => minimized(write(blocks), blocks, disk.context)

    /** Returns the draft without its new backslashes, and then with only those that it needs. */
    function* sparing(draft: string | undefined) {
      if (draft === undefined) return
      const escapes = hasNewEscapes(draft, text) ? sitesIn(draft, [block], disk.context) : []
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
    // Finding unnecessary backslashes takes many trials, so long texts skip it.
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

  /** The first draft of a changed block, which is usually right. */
  const firstDraft = (block: Node, disk: DiskState, group: SourceGroup | undefined): string =>
    drafts(block, disk, group).next().value ?? rewrite(block, disk, group)

  /** The source of a changed block: the draft closest to its old source that is parsed correctly. */
  function rewrite(block: Node, disk: DiskState, group: SourceGroup | undefined): string {
    const { context } = disk
    let closest: string | undefined
    for (const draft of drafts(block, disk, group)) {
      if (readsAs(draft, block, context)) return draft
      closest ??= draft
    }
    const written = write([block])
    if (closest === undefined || !group || readsAs(written, block, context)) return minimized(written, [block], context)
    // Markdown can't express the block. Use the smallest change, unless it loses something that the serializer can write.
    const saying = (trial: string) => reader.nodesForSlice(trial, context, false) ?? []
    const wasSaid = sameMeaning(group.parsed ?? [], [disk.nodes[group.first].node])
    return !wasSaid || sameMeaning(saying(closest), saying(written)) ? closest : written
  }

  /** The source of a block that keeps nothing of its old source. */
  const writeAnew = (block: Node, { context }: DiskState) => minimized(write([block]), [block], context)

  return { firstDraft, minimized, rewrite, writeAnew }
}

/** The source of an indented code block. The serializer would put fences around it. */
function indentedCode(block: Node, old: Node, source: string): string | undefined {
  const indent = old.type.spec.code && block.type === old.type ? /^(?: {4}|\t)/.exec(source)?.[0] : undefined
  return indent && block.textContent.replace(/^(?=.)/gm, indent)
}

/** Whether what differs between two texts has a backslash. */
function hasNewEscapes(text: string, before: string): boolean {
  const shorter = Math.min(text.length, before.length)
  let start = 0
  while (start < shorter && text[start] === before[start]) start++
  let end = 0
  while (end < shorter - start && text.at(-1 - end) === before.at(-1 - end)) end++
  return text.slice(start, text.length - end).includes('\\')
}
