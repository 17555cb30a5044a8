import { KINDS_OF_FILE, type FileFacts, type FileType, type KindOfFile } from './kinds-of-file.ts'

// Lookup tables made from the kinds of files. Tables that only one room needs are made in that room.

type Row = FileFacts & { type: FileType }
/** The facts of a single row are merged with those of its kind on first use, because every window loads this module when it starts. */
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
/** A table of what is known about files, by extension. */
export const byExtension = <Value>(read: (row: Row) => Value | undefined) => tableOf(byWord.extensions, read)
/** Like `byExtension`, but by whole file names in lower case. */
export const byName = <Value>(read: (row: Row) => Value | undefined) => tableOf(byWord.names, read)

/** The extensions of files whose thumbnails are made in one of these ways. */
export const extensionsPicturedAs = (...pictures: NonNullable<FileFacts['picture']>[]): ReadonlySet<string> =>
  new Set(entries.flatMap(({ extensions, kind, own }) => (pictures.some((one) => one === (own.picture ?? kind.picture)) ? extensions : [])))

export const extensionsOfTypes = (...types: FileType[]): string[] =>
  entries.flatMap(({ extensions, type }) => (types.includes(type) ? extensions : []))

/** Collects the values that kinds give for single extensions. */
export const bySingleExtension = (read: (kind: KindOfFile) => Readonly<Record<string, string>> | undefined): ReadonlyMap<string, string> =>
  new Map(
    kinds.flatMap(([, kind]) =>
      Object.entries(read(kind) ?? {}).flatMap(([value, extensions]) => words(extensions).map((extension) => [extension, value] as const)),
    ),
  )

/** Without the dot. */
export const MARKDOWN_EXTENSIONS: readonly string[] = words(KINDS_OF_FILE.markdown.extensions)

/** Look here before any general table, which would take "ts" for a video, for example. */
export const OWN_MIME_TYPES = bySingleExtension(({ mimeTypes }) => mimeTypes)

/** Media types of source code and text by extension (lower case, without the dot). */
export const CODE_EXTENSION_MIME_TYPES: Readonly<Partial<Record<string, string>>> = Object.assign(
  // Without a prototype, so that a file named "a.constructor" finds nothing.
  Object.create(null),
  Object.fromEntries(
    extensionsOfTypes('code', 'jsonl', 'markdown').map((extension) => [extension, OWN_MIME_TYPES.get(extension) ?? 'text/plain']),
  ),
)

/** The part of a file's name or path after its last dot, in lower case; "" if the name has no dot. */
export const extensionOf = (name: string): string => (/\.([^./\\]+)$/.exec(name)?.[1] ?? '').toLowerCase()
