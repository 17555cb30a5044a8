import { byExtension, extensionOf } from '@tesselwick/shared/file-extensions.ts'
import type { FileFacts } from '@tesselwick/shared/kinds-of-file.ts'

// Which files the app draws a picture of itself, and in which manner, by their names alone. The system pictures all others.

const drawnAs = (kind: FileFacts['picture']): ReadonlySet<string> =>
  new Set(byExtension(({ picture }) => (picture === kind ? kind : undefined)).keys())

const PAGE_EXTENSIONS = drawnAs('page')
const PICTURE_EXTENSIONS = drawnAs('picture')
const MARKDOWN_EXTENSIONS = drawnAs('markdown')
const CODE_EXTENSIONS = drawnAs('code')
const TABLE_EXTENSIONS = drawnAs('table')
const TEXT_EXTENSIONS = drawnAs('text')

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
