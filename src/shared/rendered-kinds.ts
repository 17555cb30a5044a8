import { extensionOf, picturedAs } from '@tesselwick/shared/file-extensions.ts'

// Which files the app draws a picture of itself, and in which manner, by their names alone. The system pictures all others.

const PAGE_EXTENSIONS = picturedAs('page')
const PICTURE_EXTENSIONS = picturedAs('picture')
const MARKDOWN_EXTENSIONS = picturedAs('markdown')
const CODE_EXTENSIONS = picturedAs('code')
const TABLE_EXTENSIONS = picturedAs('table')
const TEXT_EXTENSIONS = picturedAs('text')

const KINDS = [
  ['page', PAGE_EXTENSIONS],
  ['picture', PICTURE_EXTENSIONS],
  ['markdown', MARKDOWN_EXTENSIONS],
  ['code', CODE_EXTENSIONS],
  ['table', TABLE_EXTENSIONS],
  ['text', TEXT_EXTENSIONS],
] as const
export type RenderedKind = (typeof KINDS)[number][0]

export const RENDERED_EXTENSIONS: ReadonlySet<string> = new Set(KINDS.flatMap(([, extensions]) => [...extensions]))

/** How the app draws a file; nothing when the system does. */
export function renderedKindOf(hostPath: string): RenderedKind | undefined {
  const extension = extensionOf(hostPath)
  return KINDS.find(([, extensions]) => extensions.has(extension))?.[0]
}
