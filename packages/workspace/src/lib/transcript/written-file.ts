import { byExtension, type FileTable } from '@tesselwick/shared/file-extensions.ts'

/** How a written file appears to people: as a web page, as a picture (drawings and tables), or as text. Code and data are none of these. */
type WrittenFileClass = 'page' | 'picture' | 'words'

const CLASS_BY_EXTENSION: FileTable<WrittenFileClass> = byExtension(({ shows }) => shows)

/** How a file appears once it is written, judged by its name. */
export function writtenFileShows(path: string): WrittenFileClass | undefined {
  const name = nameOf(path)
  const dot = name.lastIndexOf('.')
  return dot < 0 ? undefined : CLASS_BY_EXTENSION.get(name.slice(dot + 1).toLowerCase())
}

/** The last part of a path, on any operating system. */
export function nameOf(path: string): string {
  let end = path.length
  while (end > 1 && isSeparator(path[end - 1])) end--
  let start = end
  while (start > 0 && !isSeparator(path[start - 1])) start--
  return path.slice(start, end) || path
}

const isSeparator = (character: string) => character === '/' || character === '\\'
