import { extensionOf, MARKDOWN_EXTENSIONS as MARKDOWN_NAMES } from '@tesselwick/shared/file-extensions.ts'

// Which files the app draws a picture of itself, and in which manner, by their names alone. The system pictures all others.

const PAGE_EXTENSIONS: ReadonlySet<string> = new Set(['htm', 'html'])
/** The systems' own pictures cut these short. */
const PICTURE_EXTENSIONS: ReadonlySet<string> = new Set(['svg'])
const MARKDOWN_EXTENSIONS: ReadonlySet<string> = new Set(MARKDOWN_NAMES)
const CODE_EXTENSIONS: ReadonlySet<string> = new Set(
  `c cc cpp cs css go h hpp ini java js json jsonl jsx kt lua mjs ndjson php py rb rs scss sh sql swift toml ts tsx xml yaml yml
  zsh`.split(/\s+/),
)
const TABLE_EXTENSIONS: ReadonlySet<string> = new Set(['csv', 'tsv'])
const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['log', 'txt'])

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
