import type { Root, RootContent } from 'mdast'

/** The id of the front matter's panel, which distinguishes it from a `details` element written by the author. */
const FRONT_MATTER_ID = 'tesselwick-front-matter'
/** The id as created, and as changed by the sanitizer. */
export const frontMatterIds: ReadonlySet<string> = new Set([FRONT_MATTER_ID, `user-content-${FRONT_MATTER_ID}`])

/** Turns front matter into a panel that holds its text. */
export function remarkFrontMatterPanel() {
  return (tree: Root): void => {
    const index = tree.children.findIndex(({ type }) => type === 'yaml')
    const yaml = tree.children[index]
    if (yaml?.type !== 'yaml') return
    // The text goes directly into the element, because YAML depends on its indentation.
    const data = { hName: 'details', hProperties: { id: FRONT_MATTER_ID }, hChildren: [{ type: 'text' as const, value: yaml.value }] }
    const panel = { type: 'paragraph', data, children: [] } satisfies RootContent
    tree.children[index] = panel
  }
}
