/*
 * Sorts files and folders into kinds in two independent ways: a fine-grained label for display,
 * and a coarse group out of a fixed list. Both read static maps keyed by extension or content
 * type, built once when the module loads, and both fall through from the most specific evidence to
 * a catch-all, so neither fails on an unknown file. The group path first settles on a content
 * type, guessing one from the extension if the entry has none, while the label path uses only the
 * type it is given.
 */
import { CODE_EXTENSION_MIME_TYPES, extensionOf } from '@tesselwick/shared/file-extensions.ts'

type Kinded = { kind: 'folder' | 'file'; name: string; contentType?: string; typeName?: string }

/**
 * Turns rows of label to space-separated extensions inside out, so 'csv tsv' under 'CSV Document'
 * becomes two keys with that label. An extension listed in two rows would keep the later label.
 */
const byExtension = (rows: Record<string, string>): ReadonlyMap<string, string> =>
  new Map(Object.entries(rows).flatMap(([label, extensions]) => extensions.split(' ').map((extension) => [extension, label] as const)))

const FILE_KIND_LABELS = byExtension({
  'PDF Document': 'pdf',
  'Markdown Document': 'md markdown mdown mkd mdx',
  'Plain Text': 'txt text log',
  'Rich Text Document': 'rtf',
  'Word Document': 'doc docx',
  'Excel Workbook': 'xls xlsx xlsm',
  'PowerPoint Presentation': 'ppt pptx',
  'OpenDocument Text': 'odt',
  'OpenDocument Spreadsheet': 'ods',
  'OpenDocument Presentation': 'odp',
  'CSV Document': 'csv tsv',
  'JSON Document': 'json jsonl ndjson',
  'YAML Document': 'yaml yml',
  'HTML Document': 'htm html',
  'Jupyter Notebook': 'ipynb',
  'PNG Image': 'png',
  'JPEG Image': 'jpg jpeg',
  'GIF Image': 'gif',
  'HEIF Image': 'heic heif',
  'SVG Image': 'svg',
  'TIFF Image': 'tif tiff',
  'WebP Image': 'webp',
  'ZIP Archive': 'zip',
  Archive: '7z bz2 gz rar tar tgz xz zst',
  'Disk Image': 'dmg iso',
  Font: 'otf ttf woff woff2',
  Database: 'db sqlite sqlite3',
  'Python Script': 'py',
  'Shell Script': 'bash sh zsh',
  'JavaScript Source': 'cjs js jsx mjs',
  'TypeScript Source': 'cts mts ts tsx',
  'Style Sheet': 'css less scss',
  'Source Code': 'c cc cpp cs go h hpp java kt lua php rb rs sql swift',
})
/**
 * Matched whole, so 'text/plain; charset=utf-8' misses here and ends as 'Text Document' by its top
 * type.
 */
const KIND_LABELS_BY_MIME_TYPE: ReadonlyMap<string, string> = new Map([
  ['application/pdf', 'PDF Document'],
  ['application/zip', 'ZIP Archive'],
  ['application/json', 'JSON Document'],
  ['text/html', 'HTML Document'],
  ['text/markdown', 'Markdown Document'],
  ['text/plain', 'Plain Text'],
])
const LABELS_BY_TOP_TYPE: ReadonlyMap<string, string> = new Map([
  ['image', 'Image'],
  ['audio', 'Audio'],
  ['video', 'Video'],
  ['text', 'Text Document'],
])

/** What the kind column calls a file. */
export function fileKindLabel({ contentType = '', name, typeName }: Pick<Kinded, 'contentType' | 'name' | 'typeName'>): string {
  // The extension outranks the content type: notes.md sent as text/plain is still a 'Markdown
  // Document'. Only null or undefined falls through, so an empty typeName would be shown as it is.
  return (
    typeName ??
    FILE_KIND_LABELS.get(extensionOf(name)) ??
    KIND_LABELS_BY_MIME_TYPE.get(contentType) ??
    LABELS_BY_TOP_TYPE.get(contentType.split('/')[0]) ??
    'Document'
  )
}
/**
 * A folder's own typeName is ignored.
 */
export const entryKindLabel = (entry: Kinded): string => (entry.kind === 'folder' ? 'Folder' : fileKindLabel(entry))

/** In the order in which a listing shows them. */
export const KIND_GROUPS = [
  'Applications',
  'Folders',
  'Documents',
  'PDF Documents',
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

/**
 * The cast hides a misspelled group name from the type checker, so each key here must match
 * KIND_GROUPS exactly.
 */
const KIND_GROUP_EXTENSIONS = byExtension({
  Documents: 'doc docx epub md markdown odt pages rtf txt',
  Spreadsheets: 'csv numbers ods tsv xls xlsm xlsx',
  Presentations: 'key odp ppt pptx',
  Developer:
    'c cc cjs cpp cs css go h hpp html htm ipynb java js json jsonl jsx kt less lua mjs php py rb rs scss sh sql swift toml ts tsx xml yaml yml zsh',
  Archives: '7z bz2 deb dmg gz iso pkg rar rpm tar tgz xz zip zst',
}) as ReadonlyMap<string, KindGroup>
const GROUPS_BY_TOP_TYPE: ReadonlyMap<string, KindGroup> = new Map([
  ['image', 'Images'],
  ['audio', 'Music'],
  ['video', 'Movies'],
  ['font', 'Fonts'],
  ['text', 'Documents'],
])

/**
 * Only the part before the slash matters for the 'any' types; application/pdf is compared whole.
 */
const MIME_TYPES = byExtension({
  'application/pdf': 'pdf',
  'image/any': 'apng avif bmp gif heic heif jpeg jpg png svg tif tiff webp',
  'audio/any': 'aac aiff flac m4a mp3 ogg opus wav',
  'video/any': 'avi m4v mkv mov mp4 mpg webm',
  'font/any': 'otf ttf woff woff2',
})
/** Enough of a type to tell the kinds apart, where the item brings none. */
const mimeTypeForFile = ({ contentType, name }: Kinded): string =>
  contentType ?? MIME_TYPES.get(extensionOf(name)) ?? CODE_EXTENSION_MIME_TYPES[extensionOf(name)] ?? ''

export function kindGroupOf(entry: Kinded): KindGroup {
  // Comes before the folder test, since an .app may itself be a folder and would otherwise land in
  // 'Folders'.
  if (entry.name.endsWith('.app') || (entry.kind === 'file' && entry.typeName === 'Application')) return 'Applications'
  if (entry.kind === 'folder') return 'Folders'
  const type = mimeTypeForFile(entry)
  // No extension row leads to this group, so the type must be tested here.
  if (type === 'application/pdf') return 'PDF Documents'
  // Extension first: a .csv typed text/csv is a spreadsheet, though its top type alone would make
  // it a document.
  return KIND_GROUP_EXTENSIONS.get(extensionOf(entry.name)) ?? GROUPS_BY_TOP_TYPE.get(type.split('/')[0]) ?? 'Other'
}
