import { byExtension, byName, extensionOf } from '@tesselwick/shared/file-extensions.ts'
import type { IconFamily } from '@tesselwick/shared/kinds-of-file.ts'

// Which icon a file wears, by its name and, where that says nothing, by its media type.

/** A symbol of the sprite sheet, by its id. */
export type FileIcon = { name: string; token?: IconToken; viewBox?: string }
type IconToken = 'red' | 'orange' | 'yellow' | 'green' | 'teal' | 'blue' | 'purple' | 'pink'

/** Icon colours hold on the grounds of both themes, and are never text. */
export const fileIconColor = ({ token }: FileIcon): string =>
  token ? `var(--fs-file-icon-${token}, var(--fs-file-icon-default))` : 'var(--fs-file-icon-default)'

const FAMILY_TOKENS: Readonly<Record<IconFamily, IconToken | undefined>> = {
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
}
export const ICON_FAMILIES = Object.keys(FAMILY_TOKENS) as IconFamily[]

const FILE_TYPE_ALIASES = byExtension(({ icon }) => icon)
const FILE_NAME_ALIASES = byName(({ icon }) => icon)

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
  iconOf(familyOfName(fileName) ?? (fallbackExtension && FILE_TYPE_ALIASES.get(fallbackExtension.toLowerCase())) ?? 'file')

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
  return FILE_NAME_ALIASES.get(name) ?? FILE_TYPE_ALIASES.get(name.includes('.') ? extensionOf(name) : name)
}
