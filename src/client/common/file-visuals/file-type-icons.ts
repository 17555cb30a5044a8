import { byExtension, byName, extensionOf } from '@tesselwick/shared/file-extensions.ts'
import type { IconFamily } from '@tesselwick/shared/kinds-of-file.ts'

// Chooses a file's icon by its name or, if that says nothing, by its media type.

/** A symbol of the sprite sheet, identified by `name`. */
export type FileIcon = { name: string; token?: IconToken; viewBox?: string }
type IconToken = 'red' | 'orange' | 'yellow' | 'green' | 'teal' | 'blue' | 'purple' | 'pink'

/** These colours are visible on the backgrounds of both themes. Don't use them for text. */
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

/** The icon for a file's name. `fallbackExtension` is used for a name without an extension. */
export const resolveFileTypeIcon = (fileName: string, fallbackExtension?: string): FileIcon =>
  iconOf(familyOfName(fileName) ?? (fallbackExtension && FILE_TYPE_ALIASES.get(fallbackExtension.toLowerCase())) ?? 'file')

/** Like `resolveFileTypeIcon`, but uses the media type if the name says nothing. */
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
export const SPRITE_ICONS: readonly FileIcon[] = ICON_FAMILIES.map(iconOf)

function familyOfName(fileName: string): IconFamily | undefined {
  const name = fileName.slice(Math.max(fileName.lastIndexOf('/'), fileName.lastIndexOf('\\')) + 1).toLowerCase()
  // A name without a dot, such as "Dockerfile", is looked up as a whole.
  return FILE_NAME_ALIASES.get(name) ?? FILE_TYPE_ALIASES.get(name.includes('.') ? extensionOf(name) : name)
}
