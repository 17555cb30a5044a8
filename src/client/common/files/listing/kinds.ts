/*
 * Tells the kind of a file or folder in two ways: as a label to read, and as one of a fixed set of
 * groups. Both look up the name's extension in tables built from the shared file types and fall
 * back to the MIME type, at last to its first part. An unknown file therefore still gets an
 * answer, `Document` or `Other`.
 */
import { byExtension, CODE_EXTENSION_MIME_TYPES, extensionOf, OWN_MIME_TYPES, type FileTable } from '@tesselwick/shared/file-extensions.ts'
import { getFileType } from '../../file-visuals/file-kinds.ts'

type Kinded = { kind: 'folder' | 'file'; name: string; contentType?: string; typeName?: string }

const FILE_KIND_LABELS = byExtension(({ listedAs }) => listedAs)
/**
 * Reuses the labels of the extensions, so a PDF without a known ending reads the same as one named
 * `.pdf`.
 */
const KIND_LABELS_BY_MIME_TYPE: ReadonlyMap<string, string | undefined> = new Map([
  ['application/pdf', FILE_KIND_LABELS.get('pdf')],
  ['application/zip', FILE_KIND_LABELS.get('zip')],
  ['application/json', FILE_KIND_LABELS.get('json')],
  ['text/html', FILE_KIND_LABELS.get('html')],
  ['text/markdown', FILE_KIND_LABELS.get('md')],
  ['text/plain', FILE_KIND_LABELS.get('txt')],
])
const LABELS_BY_TOP_TYPE: ReadonlyMap<string, string> = new Map([
  ['image', 'Image'],
  ['audio', 'Audio'],
  ['video', 'Video'],
  ['text', 'Text document'],
])

export function fileKindLabel({ contentType = '', name, typeName }: Pick<Kinded, 'contentType' | 'name' | 'typeName'>): string {
  // The first answer wins, from the most specific to the roughest. A file of type `image/png` with
  // no type name and no listed ending isn't in the MIME table either, so `image` gives `Image`.
  return (
    typeName ??
    FILE_KIND_LABELS.get(extensionOf(name)) ??
    KIND_LABELS_BY_MIME_TYPE.get(contentType) ??
    LABELS_BY_TOP_TYPE.get(contentType.split('/')[0]) ??
    'Document'
  )
}
/** Whether a name's ending says what kind of file it is. */
export const isKnownKind = (name: string): boolean => FILE_KIND_LABELS.get(extensionOf(name)) !== undefined
export const entryKindLabel = (entry: Kinded): string => (entry.kind === 'folder' ? 'Folder' : fileKindLabel(entry))

/** In the order in which a listing shows them. */
export const KIND_GROUPS = [
  'Applications',
  'Folders',
  'Documents',
  'PDF documents',
  'Spreadsheets',
  'Presentations',
  'Images',
  'Movies',
  'Music',
  'Developer',
  'Archives',
  'Fonts',
  'Other',
] as const
export type KindGroup = (typeof KIND_GROUPS)[number]

const KIND_GROUP_EXTENSIONS: FileTable<KindGroup> = byExtension(({ group }) => group)
const GROUPS_BY_TOP_TYPE: ReadonlyMap<string, KindGroup> = new Map([
  ['image', 'Images'],
  ['audio', 'Music'],
  ['video', 'Movies'],
  ['font', 'Fonts'],
  ['text', 'Documents'],
])

/** A rough MIME type for telling the kinds apart, if the item has none. */
function mimeTypeForFile({ contentType, name }: Kinded): string {
  const extension = extensionOf(name)
  // The item's own type comes first. `getFileType` is only asked if neither table knows the
  // extension.
  return contentType ?? CODE_EXTENSION_MIME_TYPES[extension] ?? OWN_MIME_TYPES.get(extension) ?? getFileType({ filename: name })
}

export function kindGroupOf(entry: Kinded): KindGroup {
  // Has to come before the check for folders, or a folder whose name ends in `.app` would be
  // grouped with them.
  if (entry.name.endsWith('.app') || (entry.kind === 'file' && entry.typeName === 'Application')) return 'Applications'
  if (entry.kind === 'folder') return 'Folders'
  const type = mimeTypeForFile(entry)
  // Goes by the type before the extension's group, so a file reported as a PDF lands here whatever
  // its name ends in.
  if (type === 'application/pdf') return 'PDF documents'
  return KIND_GROUP_EXTENSIONS.get(extensionOf(entry.name)) ?? GROUPS_BY_TOP_TYPE.get(type.split('/')[0]) ?? 'Other'
}
