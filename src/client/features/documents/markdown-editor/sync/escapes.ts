import type { Node } from '@milkdown/kit/prose/model'
import type { Nodes, Root } from 'mdast'
import { sameKeys } from './block-keys.ts'

const TRIALS = 48
/** The most text that all trials together may read, so that a long paragraph doesn't cause a delay. */
const READ_CHARS = 200_000
const PUNCTUATION = /[!-/:-@[\]^-`{-~]/

/**
 * The positions of backslashes that may only be there to escape something. `tree` is the text's syntax tree. Backslashes in code, HTML and
 * formulas aren't included.
 */
export function escapeSites(markdown: string, tree: Root): number[] {
  const sites: number[] = []
  const scan = (start: number, end: number) => {
    for (let at = start; at < end - 1; at++) {
      if (markdown[at] !== '\\') continue
      if (PUNCTUATION.test(markdown[at + 1])) sites.push(at)
      at++
    }
  }
  const visit = (node: Nodes) => {
    if (node.type === 'text') scan(startOf(node), endOf(node))
    if (!('children' in node)) return
    // Text around a bare address has no position of its own. It fills the space between the nodes that have one.
    let from = startOf(node)
    node.children.forEach((child, i) => {
      if (child.position) visit(child)
      else if (!i || node.children[i - 1].position) {
        const next = node.children.slice(i).find((other) => other.position)
        scan(from, next ? startOf(next) : endOf(node))
      }
      from = child.position ? endOf(child) : from
    })
  }
  visit(tree)
  return sites
}

const startOf = (node: Nodes) => node.position?.start.offset ?? 0
const endOf = (node: Nodes) => node.position?.end.offset ?? 0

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
