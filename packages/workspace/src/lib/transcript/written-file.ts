import { byExtension, type FileTable } from '@tesselwick/shared/file-extensions.ts'

/** What a written file is to a reader: a web page, a drawing or table, or prose. Code and data are none of these. */
type WrittenFileClass = 'page' | 'picture' | 'words'

const CLASS_BY_EXTENSION: FileTable<WrittenFileClass> = byExtension(({ shows }) => shows)

/** What a file shows once it is written, by its name. */
export function writtenFileShows(path: string): WrittenFileClass | undefined {
  const name = nameOf(path)
  const dot = name.lastIndexOf('.')
  return dot < 0 ? undefined : CLASS_BY_EXTENSION.get(name.slice(dot + 1).toLowerCase())
}

/** A file's or folder's own name, in the spelling of any system. */
export function nameOf(path: string): string {
  let end = path.length
  while (end > 1 && isSeparator(path[end - 1])) end--
  let start = end
  while (start > 0 && !isSeparator(path[start - 1])) start--
  return path.slice(start, end) || path
}

const isSeparator = (character: string) => character === '/' || character === '\\'
