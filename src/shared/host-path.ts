import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { osConventions } from './os-conventions.ts'

// Functions for paths in this computer's notation. They only look at the text of a path, so that they also work in a window. On macOS and
// Linux, a backslash is part of a name. "~" at the start stands for the home folder.

/** The characters that a terminal escapes with a backslash in paths. */
export const SHELL_ESCAPED = /\\([\s!"#$&'()*,;<=>?@[\\\]^`{|}~])/g

const isWindows = (path: string) => isWindowsPath(path) || path.startsWith('~\\')
const separatorOf = (path: string) => (isWindows(path) && !/^[a-z]:\//i.test(path) ? '\\' : '/')
const isSeparator = (character: string | undefined, windows: boolean) => character === '/' || (windows && character === '\\')

/** Returns where the names in a path begin: after "/", "C:\" or "\\server\share\". 0 if the path starts with a name or "~". */
function rootLength(path: string): number {
  if (!isWindows(path)) return /^\/*/.exec(path)![0].length
  return /^(?:[a-z]:[\\/]*|\\\\[^\\/]+(?:[\\/]+[^\\/]+)?[\\/]*)/i.exec(path)?.[0].length ?? 0
}

/** Removes separators at the end of a path, except from a root. */
function withoutLastSeparators(path: string): string {
  const windows = isWindows(path)
  const root = rootLength(path)
  let end = path.length
  while (end > root && isSeparator(path[end - 1], windows)) end--
  return path.slice(0, end)
}

/** Whether a path ends in a separator, and so means a folder. */
export const isFolderPath = (path: string): boolean => isSeparator(path.at(-1), isWindows(path))

/** Returns the last name of a path, or an empty string for a root. */
export function nameOfPath(path: string): string {
  const bare = withoutLastSeparators(path)
  const windows = isWindows(path)
  const root = rootLength(path)
  let start = bare.length
  while (start > root && !isSeparator(bare[start - 1], windows)) start--
  return bare.slice(start)
}

/** Returns the name to show for a path: its last name, or the whole path of a root. */
export const nameOf = (path: string): string => nameOfPath(path) || path
/** The folders in which the systems keep what was deleted. Their own names would say nothing. */
const TRASH = /[\\/](?:\.Trash|(?:Trash|\.Trash-\d+|\.Trash[\\/]\d+)[\\/]files|\$Recycle\.Bin[\\/][^\\/]+)$/i
/** The name of a folder in messages and lists. */
export const folderLabel = (path: string): string => (TRASH.test(withoutLastSeparators(path)) ? osConventions().trash : nameOf(path))

/** Returns the parent folder of a path. A root is its own parent. */
export function folderOf(path: string): string {
  const bare = withoutLastSeparators(path)
  return withoutLastSeparators(bare.slice(0, bare.length - nameOfPath(bare).length))
}

/** Returns the relative path from a folder to a path in it. "" for the folder itself, undefined for a path outside of it. */
export function relativeHostPath(root: string, hostPath: string): string | undefined {
  const below = hostPathWithin(root, hostPath, isWindows(root) ? 'win32' : 'linux')
  return below?.slice(1).replaceAll('/', separatorOf(hostPath))
}

/** Joins a relative path to a folder, in the folder's own notation. If the relative path is empty, returns the folder itself. */
export function joinHostPath(root: string, path: string): string {
  const windows = isWindows(root)
  const names = path.split(windows ? /[\\/]/ : '/').filter(Boolean)
  const from = withoutLastSeparators(root)
  if (!names.length) return from
  const separator = separatorOf(root)
  return from + (isSeparator(from.at(-1), windows) ? '' : separator) + names.join(separator)
}

/** Returns a path as the person sees it, with "~" for their home folder. */
export function displayHostPath(hostPath: string, home: string | undefined): string {
  const below = home ? relativeHostPath(home, hostPath) : undefined
  // A disk's root is never a home folder, even if the environment says so.
  if (below === undefined || !nameOfPath(home!)) return hostPath
  return below === '' ? '~' : `~${separatorOf(home!)}${below}`
}

/** Does the same without separators at the end, as in sentences and tooltips. */
export const displayPath = (path: string, home: string | undefined): string => withoutLastSeparators(displayHostPath(path, home))
