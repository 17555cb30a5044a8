import type { Element, ElementContent, Root } from 'hast'
import { textOf } from './text-of.ts'

/** Elements in each other that are drawn as such. The browser lays a page out level by level, and has no room for thousands. */
const MAX_DEPTH = 100
/** Elements that a text's own HTML may have open at once. */
const MAX_OPEN_TAGS = 40

/** Keeps a tree within the depth that everything after it gets through. What stands deeper is read as plain words. */
export function boundDepth(tree: Root): void {
  const waiting: { node: Root | Element; depth: number }[] = [{ node: tree, depth: 0 }]
  const openTags: OpenTags = { kept: [], left: new Map() }
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { depth, node } = next
    for (const child of node.children) if (child.type === 'raw') child.value = boundTags(child.value, openTags)
    if (depth < MAX_DEPTH) {
      for (const child of node.children.toReversed()) if (child.type === 'element') waiting.push({ node: child, depth: depth + 1 })
    } else
      node.children = (node.children as ElementContent[]).map((child) =>
        child.type === 'element' ? { type: 'text', value: textOf(child) } : child,
      )
  }
}

type OpenTags = { kept: string[]; left: Map<string, number> }
const TAG = /<(\/?)([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi
/** Those that hold nothing, and those that end where the next of their kind begins. */
const NEVER_DEEP = new Set(
  'area br col dd dt embed hr img input li link meta option p param source tbody td tfoot th thead tr track wbr'.split(' '),
)

/** Leaves out the tags that would open more elements than may be open, each with the one that closes it. */
function boundTags(html: string, { kept, left }: OpenTags): string {
  return html.replace(TAG, (tag, slash: string, written: string) => {
    const name = written.toLowerCase()
    if (NEVER_DEEP.has(name)) return tag
    const isLeft = left.get(name) ?? 0
    if (!slash && kept.length < MAX_OPEN_TAGS) kept.push(name)
    else if (!slash || isLeft) {
      left.set(name, isLeft + (slash ? -1 : 1))
      return ''
    } else if (kept.includes(name)) kept.splice(kept.lastIndexOf(name), 1)
    return tag
  })
}
