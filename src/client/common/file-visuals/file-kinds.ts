import {
  byExtension,
  byName,
  bySingleExtension,
  CODE_EXTENSION_MIME_TYPES,
  extensionOf,
  MARKDOWN_EXTENSIONS,
} from '@tesselwick/shared/file-extensions.ts'
import { KINDS_OF_FILE, type FileType } from '@tesselwick/shared/kinds-of-file.ts'

// Determines a file's kind from its name and, if known, its media type. Viewers, cards, Files and the composer all use this.

type FileNamed = { filename: string; mimeType?: string }

const MEDIA: ReadonlySet<FileType> = new Set(['audio', 'image', 'video'])
/** For these types, a known media type is more reliable than the name. */
const TOLD_BY_MIME_TYPE: ReadonlySet<FileType> = new Set(['code', 'html', 'markdown', 'text', 'unknown'])

/** Complete file names that say more than their extension. */
const NAMED_FILE_TYPES = byName(({ type }) => type)
const DOCUMENT_EXTENSIONS = byExtension(({ type }) => (MEDIA.has(type) || TOLD_BY_MIME_TYPE.has(type) ? undefined : type))
const MEDIA_EXTENSIONS = byExtension(({ isTried, type }) => (MEDIA.has(type) && !isTried ? type : undefined))
/** Formats that the browser supports only on some systems. A viewer tries them. */
const TRIED_MEDIA_EXTENSIONS = byExtension(({ isTried, type }) => (isTried ? type : undefined))
const TEXT_EXTENSIONS = byExtension(({ type }) => (type === 'text' || type === 'html' ? type : undefined))

export const isMarkdown = ({ filename, mimeType }: FileNamed): boolean =>
  mimeType === 'text/markdown' || MARKDOWN_EXTENSIONS.includes(extensionOf(filename))

const TEXT_TYPES = /^(?:text\/|application\/(?:(?:[\w.-]+\+)?(?:json|xml)|javascript|toml|x-sh|x-yaml|yaml)$)/
const isTextMimeType = (mimeType: string): boolean => TEXT_TYPES.test(mimeType)

const isMarkupFile = (filename: string) => TEXT_EXTENSIONS.get(extensionOf(filename)) === 'text'

/** Whether a file is text to read, rather than code to edit. */
const isReadableText = (file: FileNamed): boolean =>
  isMarkupFile(file.filename) || isMarkdown(file) || (!file.filename.includes('.') && file.mimeType === 'text/plain')

export function getFileType({ filename, mimeType }: FileNamed): FileType {
  const name = lastName(filename).toLowerCase()
  const extension = extensionOf(name)
  const byName =
    NAMED_FILE_TYPES.get(name) ??
    DOCUMENT_EXTENSIONS.get(extension) ??
    MEDIA_EXTENSIONS.get(extension) ??
    TRIED_MEDIA_EXTENSIONS.get(extension)
  if (byName) return byName
  const type = mimeType ?? CODE_EXTENSION_MIME_TYPES[extension]
  const file = { filename, ...(type !== undefined && { mimeType: type }) }
  const media = /^(image|video|audio)\//.exec(type ?? '')?.[1] as FileType | undefined
  if (media) return media
  if (type === 'application/pdf') return 'pdf'
  if (type === 'application/x-ipynb+json') return 'notebook'
  if (type === 'text/html') return 'html'
  if (isMarkdown(file)) return 'markdown'
  if (TEXT_EXTENSIONS.get(extension) === 'html') return 'html'
  if (isReadableText(file)) return 'text'
  return type !== undefined && isTextMimeType(type) ? 'code' : 'unknown'
}

const fileTypeLabel = (type: string): string => KINDS_OF_FILE[Object.hasOwn(KINDS_OF_FILE, type) ? (type as FileType) : 'unknown'].label

const EXTENSION_KIND_LABELS = byExtension(({ label, type }) => (label === fileTypeLabel(type) ? undefined : label))
const CONFIG_EXTENSIONS = byExtension(({ isConfiguration }) => isConfiguration)
const MIME_KIND_LABELS: ReadonlyMap<string, string | undefined> = new Map([
  ['application/gzip', EXTENSION_KIND_LABELS.get('gz')],
  ['application/zip', fileTypeLabel('archive')],
  ['application/json', fileTypeLabel('jsonl')],
  ['application/epub+zip', EXTENSION_KIND_LABELS.get('epub')],
  ['application/rtf', EXTENSION_KIND_LABELS.get('rtf')],
])

/** Whether only a file's first bytes tell if it is text. */
export const isToldByBytes = (file: FileNamed): boolean =>
  file.mimeType === undefined && file.filename.lastIndexOf('.') <= 0 && getFileType(file) === 'unknown'

/** Returns the name of a file's kind, as cards and rows show it. */
export function getFileKindLabel(file: FileNamed): string {
  const extension = extensionOf(file.filename)
  return (
    EXTENSION_KIND_LABELS.get(extension) ??
    (CONFIG_EXTENSIONS.get(extension) ? 'Configuration file' : undefined) ??
    MIME_KIND_LABELS.get(file.mimeType ?? '') ??
    fileTypeLabel(getFileType(file))
  )
}

export const isMediaFile = (filename: string): boolean => MEDIA.has(getFileType({ filename }))

type Listed = { contentType?: string; name?: string; path: string }

const SOUND_TYPES = bySingleExtension(({ soundTypes }) => soundTypes)

/** Returns the media type of a file without a picture, if its name could mean either a video or a sound. */
export const soundTypeIfNoPicture = (filename: string): string | undefined => SOUND_TYPES.get(extensionOf(filename))

const PREVIEWS = byExtension(({ hasPreview, type }) => (hasPreview ? type : undefined))

/** Returns how the gallery shows a listed file. Null if it just shows the picture. */
export function viewerKindForFile({ contentType = '', name, path }: Listed): FileType | null {
  if (contentType.startsWith('image/')) return 'image'
  if (contentType === 'application/pdf') return 'pdf'
  if (contentType === 'application/vnd.openxmlformats-officedocument.presentationml.presentation') return 'pptx'
  return PREVIEWS.get(extensionOf(name ?? path)) ?? null
}

const lastName = (filename: string) => filename.slice(Math.max(filename.lastIndexOf('/'), filename.lastIndexOf('\\')) + 1)
