import type { Node } from '@milkdown/kit/prose/model'
import type { Literal, Nodes, Root } from 'mdast'
import { escapesIn, isEscape, keyOf, sameEscapes, sameKeys } from './block-keys.ts'
import type { DiskState } from './disk-state.ts'
import type { TagMerge } from './merge.ts'
import type { SyncEditor } from './sync-editor.ts'

const TRIALS = 48
/** The most text that all trials together may read, so that a long paragraph doesn't cause a delay. */
const READ_CHARS = 200_000
const SIGNS = /[!-/:-@[-`{-~]/g

/**
 * The places of backslashes that may only be there to escape something, in the part of a text from `start` on. `tree` is the text's syntax
 * tree. Those that the letters of the document have themselves aren't included.
 */
export function escapeSites(tree: Root, start: number, blocks: readonly Node[]): number[] {
  const sites: number[] = []
  const kept = keptIn(blocks)
  const count = counter()
  const visit = (node: Nodes) => {
    if (startOf(node) < start && node.position && node.type !== 'root') return
    if (node.type === 'escape') {
      if (!kept.has(node.value + count(node.value)) && node.value !== '\\') sites.push(startOf(node) - start)
    } else if (/^(?:text|code|inlineCode)$/.test(node.type)) for (const [sign] of (node as Literal).value.matchAll(SIGNS)) count(sign)
    if ('children' in node) node.children.forEach(visit)
  }
  visit(tree)
  return sites
}

/** Gives the letters of the document the backslashes that another program has given them in the file. Nothing visible changes. */
export function takeOverEscapes(editor: SyncEditor, { nodes }: DiskState, tag: TagMerge): void {
  const { doc, schema, tr } = editor.view().state
  const inFile = new Map(nodes.map(({ node }) => [keyOf(node), node]))
  doc.forEach((block, at) => {
    const now = inFile.get(keyOf(block))
    if (!now || now === block || sameEscapes(now, block)) return
    tr.removeMark(at, at + block.nodeSize, schema.marks.escaped)
    for (const [from, to] of escapesIn(now)) tr.addMark(at + 1 + from, at + 1 + to, schema.marks.escaped.create())
  })
  if (!tr.docChanged) return
  tr.setMeta('addToHistory', false)
  tag(tr, [])
  editor.view().dispatch(tr)
}

/** Whether all letters of the document that have a backslash also have one in what was read. */
export function keepsEscapes(read: readonly Node[], blocks: readonly Node[]): boolean {
  const kept = keptIn(blocks)
  return !kept.size || kept.isSubsetOf(keptIn(read))
}

/** The letters that have a backslash, such as "*3" for the fourth star. */
function keptIn(blocks: readonly Node[]): Set<string> {
  const kept = new Set<string>()
  const count = counter()
  const visit = (node: Node) => {
    const isEscaped = node.marks.some(isEscape) && !node.marks.some(({ type }) => type.spec.code)
    for (const [sign] of (node.text ?? '').matchAll(SIGNS)) {
      const index = count(sign)
      if (isEscaped) kept.add(sign + index)
    }
    node.children.forEach(visit)
  }
  blocks.forEach(visit)
  return kept
}

function counter(): (sign: string) => number {
  const counts = new Map<string, number>()
  return (sign) => {
    const count = counts.get(sign) ?? 0
    counts.set(sign, count + 1)
    return count
  }
}

const startOf = (node: Nodes) => node.position?.start.offset ?? 0

/**
 * Removes backslashes without which the text reads the same. `read` returns the blocks of a text, or undefined if it can't be parsed. It is
 * only called a limited number of times, and untested backslashes stay.
 */
export function withoutEscapes(
  markdown: string,
  blocks: readonly Node[],
  sites: readonly number[],
  read: (markdown: string) => Node[] | undefined,
): string {
  if (!sites.length) return markdown
  const target = read(markdown) ?? blocks
  const dropped = new Set<number>()
  const without = (more: readonly number[]) => {
    const out = new Set([...dropped, ...more])
    let text = ''
    let from = 0
    for (const site of sites) {
      if (!out.has(site)) continue
      text += markdown.slice(from, site)
      from = site + 1
    }
    return text + markdown.slice(from)
  }
  let trials = Math.min(TRIALS, Math.ceil(READ_CHARS / markdown.length))
  const attempt = (group: readonly number[]) => {
    if (!group.length || !trials) return
    trials--
    const found = read(without(group))
    if (found && sameKeys(found, target)) {
      for (const site of group) dropped.add(site)
    } else if (group.length > 1) {
      const half = group.length >> 1
      attempt(group.slice(0, half))
      attempt(group.slice(half))
    }
  }
  attempt(sites)
  return dropped.size ? without([]) : markdown
}
