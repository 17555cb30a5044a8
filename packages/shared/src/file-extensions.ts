import { KINDS_OF_FILE, type FileFacts, type FileType, type KindOfFile } from './kinds-of-file.ts'

// The tables that are made from the kinds of files. Each room makes those that it alone needs.

type Row = FileFacts & { type: FileType }
const kinds = Object.entries(KINDS_OF_FILE) as [FileType, KindOfFile][]
const rows = kinds.flatMap(([type, { further = [], ...kind }]) =>
  [kind, ...further.map((facts) => ({ ...kind, extensions: '', names: '', ...facts }))].map(
    ({ extensions = '', names = '', ...facts }) => ({ facts: { ...facts, type }, extensions: words(extensions), names: words(names) }),
  ),
)

function words(text: string): string[] {
  return text.split(/\s+/).filter(Boolean)
}

/** What is said of files, by their extension. */
export const byExtension = <Value>(read: (row: Row) => Value | undefined) => tableOf('extensions', read)
/** The same by their whole names, in lower case. */
export const byName = <Value>(read: (row: Row) => Value | undefined) => tableOf('names', read)

function tableOf<Value>(key: 'extensions' | 'names', read: (row: Row) => Value | undefined): ReadonlyMap<string, Value> {
  const table = new Map<string, Value>()
  for (const row of rows) {
    const value = read(row.facts)
    if (value !== undefined) for (const word of row[key]) table.set(word, value)
  }
  return table
}

/** What kinds say of single extensions. */
export const bySingleExtension = (read: (kind: KindOfFile) => Readonly<Record<string, string>> | undefined): ReadonlyMap<string, string> =>
  new Map(
    kinds.flatMap(([, kind]) =>
      Object.entries(read(kind) ?? {}).flatMap(([value, extensions]) => words(extensions).map((extension) => [extension, value] as const)),
    ),
  )

/** What a Markdown file's name ends in, without the dot. */
export const MARKDOWN_EXTENSIONS: readonly string[] = words(KINDS_OF_FILE.markdown.extensions)

/** Asked before any general table, which takes "ts" for video, say. */
export const OWN_MIME_TYPES = bySingleExtension(({ mimeTypes }) => mimeTypes)

/** Media types of source code and text by extension (lower case, without the dot). */
export const CODE_EXTENSION_MIME_TYPES: Readonly<Partial<Record<string, string>>> = Object.assign(
  // Without a prototype, so that a file named "a.constructor" finds nothing.
  Object.create(null),
  Object.fromEntries(
    Array.from(byExtension(({ type }) => type === 'code' || type === 'jsonl' || type === 'markdown' || undefined).keys(), (extension) => [
      extension,
      OWN_MIME_TYPES.get(extension) ?? 'text/plain',
    ]),
  ),
)

/** What a file's name or path ends in after its last dot, in lower case; "" for a name without a dot. */
export const extensionOf = (name: string): string => (/\.([^./\\]+)$/.exec(name)?.[1] ?? '').toLowerCase()
