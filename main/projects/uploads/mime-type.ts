/*
 * Turns a file name or path into a media type by looking up its lower-cased extension in three
 * tables. The shared table of code extensions is asked first, then the table below, then Hono's,
 * so the earlier one wins where two know the same extension. A name that none of them knows still
 * gets a type, so callers have no missing result to handle.
 */
import path from 'node:path'
import { CODE_EXTENSION_MIME_TYPES } from '@tesselwick/shared/file-extensions.ts'
import { mimes } from 'hono/utils/mime'

const OFFICE = 'application/vnd.openxmlformats-officedocument'
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument'

/** What people send each other beyond the web's own types. */
const EVERYDAY: Readonly<Record<string, string>> = {
  '7z': 'application/x-7z-compressed',
  aif: 'audio/x-aiff',
  aiff: 'audio/x-aiff',
  apk: 'application/vnd.android.package-archive',
  bz2: 'application/x-bzip2',
  dmg: 'application/x-apple-diskimage',
  doc: 'application/msword',
  docx: `${OFFICE}.wordprocessingml.document`,
  eml: 'message/rfc822',
  flac: 'audio/x-flac',
  heic: 'image/heic',
  heif: 'image/heif',
  jar: 'application/java-archive',
  jfif: 'image/jpeg',
  key: 'application/vnd.apple.keynote',
  log: 'text/plain',
  m4a: 'audio/mp4',
  m4v: 'video/x-m4v',
  mkv: 'video/x-matroska',
  mov: 'video/quicktime',
  mpg: 'video/mpeg',
  msg: 'application/vnd.ms-outlook',
  numbers: 'application/vnd.apple.numbers',
  odp: `${OPEN_DOCUMENT}.presentation`,
  ods: `${OPEN_DOCUMENT}.spreadsheet`,
  odt: `${OPEN_DOCUMENT}.text`,
  ogg: 'audio/ogg',
  pages: 'application/vnd.apple.pages',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: `${OFFICE}.presentationml.presentation`,
  psd: 'image/vnd.adobe.photoshop',
  rar: 'application/vnd.rar',
  sqlite: 'application/vnd.sqlite3',
  srt: 'application/x-subrip',
  tar: 'application/x-tar',
  tgz: 'application/gzip',
  tsv: 'text/tab-separated-values',
  vcf: 'text/x-vcard',
  vtt: 'text/vtt',
  wav: 'audio/wav',
  wmv: 'video/x-ms-wmv',
  xls: 'application/vnd.ms-excel',
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  xz: 'application/x-xz',
}

/** The media type of a file by its name or path. */
export function getMimeType(name: string): string {
  // Splits on both separators, so a Windows path works on any platform: `C:\docs\Plan.DOCX` gives
  // `Plan.DOCX`, then `docx`. For `.env`, `extname` finds no extension.
  const base = name.split(/[/\\]/).at(-1) ?? ''
  const extension = path.posix.extname(base).slice(1).toLowerCase()
  const known = CODE_EXTENSION_MIME_TYPES[extension] ?? ownValue(EVERYDAY, extension) ?? ownValue(mimes, extension)
  // Parameters are cut off: `text/html; charset=utf-8` would become `text/html`.
  if (known) return known.split(';', 1)[0]
  // An unknown extension means unknown bytes, while a bare name such as `README` is taken for
  // text.
  return extension ? 'application/octet-stream' : 'text/plain'
}

/**
 * Reads own keys only, so the extension `constructor` doesn't pick up a member of
 * Object.prototype.
 */
const ownValue = (types: Readonly<Record<string, string>>, extension: string) =>
  Object.hasOwn(types, extension) ? types[extension] : undefined
