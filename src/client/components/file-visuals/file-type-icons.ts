import { CODE_EXTENSION_MIME_TYPES, extensionOf } from '@tesselwick/shared/file-extensions.ts'

// Which icon a file wears, by its name and, where that says nothing, by its media type.

/** A symbol of the sprite sheet, by its id. */
export type FileIcon = { name: string; token?: IconToken; viewBox?: string }
export type IconToken = 'red' | 'orange' | 'yellow' | 'green' | 'teal' | 'blue' | 'purple' | 'pink'

/** Icon colours hold on the grounds of both themes, and are never text. */
export const fileIconColor = ({ token }: FileIcon): string =>
  token ? `var(--fs-file-icon-${token}, var(--fs-file-icon-default))` : 'var(--fs-file-icon-default)'

const FAMILY_TOKENS = {
  audio: 'pink',
  bash: 'teal',
  code: 'teal',
  database: 'teal',
  docker: 'teal',
  document: 'blue',
  file: undefined,
  font: undefined,
  html: 'teal',
  image: 'purple',
  json: 'teal',
  markdown: 'blue',
  pdf: 'red',
  python: 'teal',
  slides: 'orange',
  svg: 'purple',
  table: 'green',
  text: 'blue',
  video: 'pink',
  zip: 'yellow',
} as const satisfies Record<string, IconToken | undefined>
export type IconFamily = keyof typeof FAMILY_TOKENS
export const ICON_FAMILIES = Object.keys(FAMILY_TOKENS) as IconFamily[]

const FAMILY_EXTENSIONS: Readonly<Partial<Record<IconFamily, string>>> = {
  audio: 'aac aif aiff amr caf flac m4a mid midi mp3 oga ogg opus wav weba wma',
  bash: 'bash fish sh zsh',
  database: 'accdb db db3 mdb sqlite sqlite3',
  document: 'doc docm docx dot dotx epub mobi odt pages rtf',
  font: 'eot otf ttc ttf woff woff2',
  html: 'htm html xhtml',
  image: 'apng avif bmp excalidraw gif ico jpeg jpg png psb tif tiff webp',
  json: 'json json5 jsonc jsonl',
  markdown: 'markdown md mdx',
  pdf: 'pdf',
  python: 'py pyi pyw',
  slides: 'key odp pps ppsx ppt pptm pptx',
  svg: 'svg svgz',
  table: 'csv numbers ods tsv xls xlsb xlsm xlsx',
  text: 'adoc asciidoc log org rst text textile txt',
  video: '3gp avi flv m4v mkv mov mp4 mpeg mpg ogv webm wmv',
  zip: '7z bz2 gz jar rar tar tbz tgz txz xz zip',
}
/** Further extensions that wear a family's icon. */
export const FILE_TYPE_ALIASES: Readonly<Partial<Record<IconFamily, string>>> = {
  bash: 'bat cmd makefile mk ps1 psm1',
  docker: 'docker dockerfile',
  html: 'mht mhtml',
  image: 'acorn afphoto arw cr2 cr3 dng heic heics heif jfif jxl kra nef orf procreate psd pxd pxm raf raw rw2 xcf',
  json: 'geojson har ndjson topojson webmanifest',
  markdown: 'mdown mkd mkdn',
  python: 'ipynb',
  svg: 'afdesign ai eps fig sketch',
  table: 'arrow avro feather orc parquet',
  text: 'ass bib diff lock patch plist properties ris srt ssa strings toml vtt',
  zip: 'apk appimage appx br deb dmg exe iso lz lz4 lzma msi msix pkg rpm xip zst',
}
/** Whole names that do. */
export const FILE_NAME_ALIASES: Readonly<Partial<Record<IconFamily, string>>> = {
  bash: 'gnumakefile justfile makefile',
  docker: 'containerfile',
  text: 'authors changelog contributors copying licence license notice readme',
}

const byWord = (...tables: Readonly<Partial<Record<IconFamily, string>>>[]): ReadonlyMap<string, IconFamily> =>
  new Map(
    tables.flatMap((table) =>
      Object.entries(table).flatMap(([family, words]) => words.split(' ').map((word) => [word, family as IconFamily] as const)),
    ),
  )
const BY_NAME = byWord(FILE_NAME_ALIASES)
const BY_EXTENSION = byWord(FILE_TYPE_ALIASES, FAMILY_EXTENSIONS)

const BY_TYPE: readonly (readonly [RegExp, IconFamily])[] = [
  [/^image\/svg/, 'svg'],
  [/^image\//, 'image'],
  [/^audio\//, 'audio'],
  [/^video\//, 'video'],
  [/^font\//, 'font'],
  [/^application\/pdf$/, 'pdf'],
  [/^text\/markdown$/, 'markdown'],
  [/^(?:text\/html|application\/xhtml)/, 'html'],
  [/^text\/(?:csv|tab-separated-values)$|spreadsheet|ms-excel/, 'table'],
  [/presentation|powerpoint/, 'slides'],
  [/wordprocessing|msword|opendocument\.text|rtf$|epub/, 'document'],
  [/[/+]json$/, 'json'],
  [/sqlite/, 'database'],
  [/[/-](?:zip|gzip|x-tar|x-7z|x-rar|x-bzip|x-xz)/, 'zip'],
  [/^text\/plain$/, 'text'],
  [/^text\/|javascript|[/+](?:xml|x-sh|yaml|toml)$/, 'code'],
]

/** The icon of a file's name. `fallbackExtension` serves a name that has none. */
export const resolveFileTypeIcon = (fileName: string, fallbackExtension?: string): FileIcon =>
  iconOf(familyOfName(fileName) ?? (fallbackExtension && familyOfExtension(fallbackExtension.toLowerCase())) ?? 'file')

/** The same for a file whose media type is known, which speaks where the name does not. */
export const resolveEntryIcon = (fileName: string, contentType: string): FileIcon =>
  iconOf(familyOfName(fileName) ?? BY_TYPE.find(([type]) => type.test(contentType))?.[1] ?? 'file')

export const fileIconId = (family: IconFamily) => `fs-icon-${family}`
const icons = new Map(
  ICON_FAMILIES.map((family) => {
    const token = FAMILY_TOKENS[family]
    return [family, { name: fileIconId(family), ...(token && { token }) }] as const
  }),
)
const iconOf = (family: IconFamily | ''): FileIcon => icons.get(family || 'file')!
/** Every icon there is. */
export const SPRITE_ICONS: readonly FileIcon[] = ICON_FAMILIES.map(iconOf)

function familyOfName(fileName: string): IconFamily | undefined {
  const name = fileName.slice(Math.max(fileName.lastIndexOf('/'), fileName.lastIndexOf('\\')) + 1).toLowerCase()
  // "Dockerfile" is all extension.
  return BY_NAME.get(name) ?? familyOfExtension(name.includes('.') ? extensionOf(name) : name)
}

const familyOfExtension = (extension: string): IconFamily | undefined =>
  BY_EXTENSION.get(extension) ?? (CODE_EXTENSION_MIME_TYPES[extension] === undefined ? undefined : 'code')
