import { extensionOf, extensionsPicturedAs } from '@tesselwick/shared/file-extensions.ts'

// Which files the app itself makes previews of, and how, by their names alone. The system makes all others.

const PAGE_EXTENSIONS = extensionsPicturedAs('page')
const PICTURE_EXTENSIONS = extensionsPicturedAs('picture')
const MARKDOWN_EXTENSIONS = extensionsPicturedAs('markdown')
const CODE_EXTENSIONS = extensionsPicturedAs('code')
const TABLE_EXTENSIONS = extensionsPicturedAs('table')
const TEXT_EXTENSIONS = extensionsPicturedAs('text')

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

/** Returns how the app makes a preview of a file, or undefined if the system does. */
export function renderedKindOf(hostPath: string): RenderedKind | undefined {
  const extension = extensionOf(hostPath)
  return KINDS.find(([, extensions]) => extensions.has(extension))?.[0]
}
