import type { Root, RootContent } from 'mdast'

/** Marks the panel of a text's front matter among the `details` that its author wrote. */
const FRONT_MATTER_ID = 'tesselwick-front-matter'
/** The mark as it was made and as the sanitiser leaves it. */
export const frontMatterIds: ReadonlySet<string> = new Set([FRONT_MATTER_ID, `user-content-${FRONT_MATTER_ID}`])

/** Turns front matter into a panel that holds its text. */
export function remarkFrontMatterPanel() {
  return (tree: Root): void => {
    const index = tree.children.findIndex(({ type }) => type === 'yaml')
    const yaml = tree.children[index]
    if (yaml?.type !== 'yaml') return
    // As an element's own text it keeps its indentation, by which YAML nests.
    const data = { hName: 'details', hProperties: { id: FRONT_MATTER_ID }, hChildren: [{ type: 'text' as const, value: yaml.value }] }
    const panel = { type: 'paragraph', data, children: [] } satisfies RootContent
    tree.children[index] = panel
  }
}
