import { CODE_EXTENSION_MIME_TYPES, extensionOf, MARKDOWN_EXTENSIONS } from '@tesselwick/shared/file-extensions.ts'

// What a file is, from its name and, where it is known, its media type. Viewers, cards, Files and the composer all go by these.

const FILE_TYPE_LABELS = {
  archive: 'ZIP archive',
  audio: 'Audio',
  code: 'Code',
  csv: 'CSV data',
  docx: 'Word document',
  excalidraw: 'Excalidraw drawing',
  html: 'HTML',
  image: 'Image',
  iwork: 'iWork document',
  jsonl: 'JSON data',
  markdown: 'Markdown',
  notebook: 'Jupyter notebook',
  parquet: 'Parquet data',
  pdf: 'PDF',
  photoshop: 'Photoshop document',
  pptx: 'PowerPoint presentation',
  sqlite: 'Database',
  text: 'Text file',
  video: 'Video',
  xlsx: 'Excel spreadsheet',
  unknown: 'File',
} as const
export type FileType = keyof typeof FILE_TYPE_LABELS
export type FileNamed = { filename: string; mimeType?: string }

type ByExtension<Value> = Readonly<Record<string, Value | undefined>>
/** A table written as words: a value, and what has it. Without a prototype, so that no name finds what it does not hold. */
function table<Value extends string>(rows: Readonly<Partial<Record<Value, string>>>): ByExtension<Value> {
  const entries = Object.entries(rows) as [Value, string][]
  return Object.assign(
    Object.create(null),
    Object.fromEntries(entries.flatMap(([value, names]) => names.split(' ').map((name) => [name, value]))),
  )
}

/** Whole names that say more than their extension. */
const NAMED_FILE_TYPES = table<FileType>({
  code: 'dockerfile containerfile makefile gnumakefile justfile gemfile rakefile procfile brewfile vagrantfile jenkinsfile cmakelists.txt .gitignore .gitattributes .dockerignore .npmrc .editorconfig .env .bashrc .zshrc .profile',
  text: 'readme licence license copying authors changelog contributors notice todo',
})
const DOCUMENT_EXTENSIONS = table<FileType>({
  archive: 'zip',
  csv: 'csv tsv',
  docx: 'docx',
  excalidraw: 'excalidraw',
  iwork: 'key numbers pages',
  jsonl: 'jsonl ndjson',
  notebook: 'ipynb',
  parquet: 'parquet',
  pdf: 'pdf',
  photoshop: 'psb psd',
  pptx: 'pptx',
  sqlite: 'db db3 sqlite sqlite3',
  xlsx: 'xlsm xlsx',
})
const MEDIA_EXTENSIONS = table<FileType>({
  audio: 'aac flac m4a mp3 oga ogg opus wav weba',
  image: 'apng avif bmp gif ico jfif jpeg jpg png svg webp',
  video: 'm4v mp4 ogv webm',
})
/** The browser shows some of these on some systems; a viewer tries. */
const TRIED_MEDIA_EXTENSIONS = table<FileType>({
  audio: 'aif aiff amr caf mid midi wma',
  image: 'heic heif jxl tif tiff',
  video: '3gp avi flv mkv mov mpeg mpg wmv',
})

const inTable = <Value>(of: ByExtension<Value>, name: string): Value | undefined => (name ? of[name] : undefined)

export const isMarkdown = ({ filename, mimeType }: FileNamed): boolean =>
  mimeType === 'text/markdown' || (MARKDOWN_EXTENSIONS as readonly string[]).includes(extensionOf(filename))

const TEXT_TYPES = /^(?:text\/|application\/(?:(?:[\w.-]+\+)?(?:json|xml)|javascript|toml|x-sh|x-yaml|yaml)$)/
export const isTextMimeType = (mimeType: string): boolean => TEXT_TYPES.test(mimeType)

/** Text that is written to be read, with marks of its own. */
const isMarkupFile = (filename: string) => /\.(?:adoc|asciidoc|org|rst|textile)$/i.test(filename)

/** Whether a file is prose to read, and not code to edit. */
export function isReadableText(file: FileNamed): boolean {
  const name = file.filename.toLowerCase()
  if (/\.(?:txt|text|log)$/.test(name) || isMarkupFile(name) || isMarkdown(file)) return true
  return !name.includes('.') && file.mimeType === 'text/plain'
}

export function getFileType({ filename, mimeType }: FileNamed): FileType {
  const name = lastName(filename).toLowerCase()
  const extension = extensionOf(name)
  const byName =
    inTable(NAMED_FILE_TYPES, name) ??
    inTable(DOCUMENT_EXTENSIONS, extension) ??
    inTable(MEDIA_EXTENSIONS, extension) ??
    inTable(TRIED_MEDIA_EXTENSIONS, extension)
  if (byName) return byName
  const type = mimeType ?? CODE_EXTENSION_MIME_TYPES[extension]
  const file = { filename, ...(type !== undefined && { mimeType: type }) }
  const media = /^(image|video|audio)\//.exec(type ?? '')?.[1] as FileType | undefined
  if (media) return media
  if (type === 'application/pdf') return 'pdf'
  if (type === 'application/x-ipynb+json') return 'notebook'
  if (type === 'text/html') return 'html'
  if (isMarkdown(file)) return 'markdown'
  if (extension === 'htm' || extension === 'html') return 'html'
  if (isReadableText(file)) return 'text'
  return type !== undefined && isTextMimeType(type) ? 'code' : 'unknown'
}

export const fileTypeLabel = (type: string): string =>
  Object.hasOwn(FILE_TYPE_LABELS, type) ? FILE_TYPE_LABELS[type as FileType] : FILE_TYPE_LABELS.unknown

const EXTENSION_KIND_LABELS = table<string>({
  'Compressed archive': '7z bz2 gz rar tar tgz xz zst',
  'E-book': 'epub mobi',
  Font: 'otf ttf woff woff2',
  'Disk image': 'dmg iso',
  Installer: 'appimage deb msi pkg rpm',
  Presentation: 'odp ppt',
  Spreadsheet: 'ods xls',
  Subtitles: 'srt vtt',
  'Text document': 'doc odt rtf',
  'SVG image': 'svg',
})
const CONFIG_EXTENSIONS: ReadonlySet<string> = new Set('cfg conf config env ini lock plist properties toml yaml yml'.split(' '))
const MIME_KIND_LABELS: ByExtension<string> = Object.assign(Object.create(null), {
  'application/gzip': 'Compressed archive',
  'application/zip': 'ZIP archive',
  'application/json': 'JSON data',
  'application/epub+zip': 'E-book',
  'application/rtf': 'Text document',
})

/** What a card or a row calls a file. */
export function getFileKindLabel(file: FileNamed): string {
  const extension = extensionOf(file.filename)
  return (
    inTable(EXTENSION_KIND_LABELS, extension) ??
    (CONFIG_EXTENSIONS.has(extension) ? 'Configuration file' : undefined) ??
    inTable(MIME_KIND_LABELS, file.mimeType ?? '') ??
    fileTypeLabel(getFileType(file))
  )
}

const MEDIA: ReadonlySet<FileType> = new Set(['audio', 'image', 'video'])
export const isMediaFile = (filename: string): boolean => MEDIA.has(getFileType({ filename }))

type Listed = { contentType?: string; name?: string; path: string }
const VIEWED = ['pdf', 'docx', 'pptx', 'xlsx'] as const

const SOUND_TYPES = table<string>({
  'audio/3gpp': '3gp',
  'audio/mp4': 'm4v mov mp4',
  'audio/mpeg': 'mpeg mpg',
  'audio/ogg': 'ogv',
  'audio/webm': 'webm',
  'audio/x-matroska': 'mkv',
  'audio/x-ms-wma': 'wmv',
})

/** What a file is if there is no picture in it, where its name may be a film's or a sound's. */
export const soundTypeIfNoPicture = (filename: string): string | undefined => inTable(SOUND_TYPES, extensionOf(filename))

/** How the gallery's stage shows a listed file; null for its plain picture. */
export function viewerKindForFile({ contentType = '', name, path }: Listed): 'image' | (typeof VIEWED)[number] | null {
  if (contentType.startsWith('image/')) return 'image'
  if (contentType === 'application/pdf') return 'pdf'
  if (contentType === 'application/vnd.openxmlformats-officedocument.presentationml.presentation') return 'pptx'
  const extension = extensionOf(name ?? path)
  return VIEWED.find((kind) => kind === extension) ?? (/^(?:avif|gif|jpe?g|png|svg|webp)$/.test(extension) ? 'image' : null)
}

const lastName = (filename: string) => filename.slice(Math.max(filename.lastIndexOf('/'), filename.lastIndexOf('\\')) + 1)
