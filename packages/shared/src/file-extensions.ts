import { KINDS_OF_FILE, type FileFacts, type FileType, type KindOfFile } from './kinds-of-file.ts'

// The tables that are made from the kinds of files. Each room makes those that it alone needs.

type Row = FileFacts & { type: FileType }
/** What is said of some files alone is joined with the rest at the first look: a window starts with this module. */
type Entry = { own: FileFacts; kind: KindOfFile; type: FileType; extensions: string[]; row?: Row }
const entries: Entry[] = []
const byWord = { extensions: new Map<string, Entry>(), names: new Map<string, Entry>() }
const kinds = Object.entries(KINDS_OF_FILE) as [FileType, KindOfFile][]
for (const [type, kind] of kinds) {
  for (const own of [kind, ...(kind.further ?? [])]) {
    const entry = { own, kind, type, extensions: words(own.extensions) }
    entries.push(entry)
    for (const extension of entry.extensions) byWord.extensions.set(extension, entry)
    for (const name of words(own.names)) byWord.names.set(name, entry)
  }
}

function words(text?: string): string[] {
  return text?.trim().split(/\s+/) ?? []
}

export type FileTable<Value> = { get: (word: string) => Value | undefined }
function tableOf<Value>(of: ReadonlyMap<string, Entry>, read: (row: Row) => Value | undefined): FileTable<Value> {
  return {
    get(word) {
      const entry = of.get(word)
      return entry && read((entry.row ??= { ...entry.kind, ...entry.own, type: entry.type }))
    },
  }
}
/** What is said of files, by their extension. */
export const byExtension = <Value>(read: (row: Row) => Value | undefined) => tableOf(byWord.extensions, read)
/** The same by their whole names, in lower case. */
export const byName = <Value>(read: (row: Row) => Value | undefined) => tableOf(byWord.names, read)

/** The extensions of which one of some pictures is made. */
export const picturedAs = (...pictures: NonNullable<FileFacts['picture']>[]): ReadonlySet<string> =>
  new Set(entries.flatMap(({ extensions, kind, own }) => (pictures.some((one) => one === (own.picture ?? kind.picture)) ? extensions : [])))

export const extensionsOf = (...types: FileType[]): string[] =>
  entries.flatMap(({ extensions, type }) => (types.includes(type) ? extensions : []))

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
    extensionsOf('code', 'jsonl', 'markdown').map((extension) => [extension, OWN_MIME_TYPES.get(extension) ?? 'text/plain']),
  ),
)

/** What a file's name or path ends in after its last dot, in lower case; "" for a name without a dot. */
export const extensionOf = (name: string): string => (/\.([^./\\]+)$/.exec(name)?.[1] ?? '').toLowerCase()
