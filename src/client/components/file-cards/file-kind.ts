/*
 * Tells a file's kind from its extension alone: one table becomes a lookup that gives the label
 * and answers the media and Markdown checks.
 */
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'

/**
 * `MEDIA` and `isMarkdownFile` compare these labels as plain strings, so a label renamed here must
 * be renamed there too.
 */
const KINDS: readonly (readonly [label: string, extensions: string])[] = [
  ['Spreadsheet', 'xls xlsx ods numbers'],
  ['Table', 'csv tsv'],
  ['Document', 'doc docx odt rtf pages'],
  ['Presentation', 'ppt pptx odp key'],
  ['PDF', 'pdf'],
  ['Picture', 'png jpg jpeg gif webp avif heic svg tif tiff bmp'],
  ['Video', 'mp4 mov mkv webm avi m4v'],
  ['Sound', 'mp3 wav flac m4a ogg opus aac'],
  ['Text', 'txt log'],
  ['Notes', 'md markdown mdown mkd mdx'],
  ['Page', 'html htm'],
  ['Archive', 'zip gz tar 7z rar'],
]
const BY_EXTENSION = new Map(KINDS.flatMap(([label, extensions]) => extensions.split(' ').map((extension) => [extension, label] as const)))

/** What a file is, in a word, by its name. */
export function fileKindLabel(name: string): string {
  // An unlisted `psd` becomes "PSD file", and no extension at all "File".
  const extension = extensionOf(name)
  return BY_EXTENSION.get(extension) ?? (extension ? `${extension.toUpperCase()} file` : 'File')
}

const MEDIA: ReadonlySet<string | undefined> = new Set(['Picture', 'Video', 'Sound'])
export const isMediaFile = (name: string): boolean => MEDIA.has(BY_EXTENSION.get(extensionOf(name)))

export const isMarkdownFile = (name: string): boolean => BY_EXTENSION.get(extensionOf(name)) === 'Notes'
