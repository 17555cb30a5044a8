import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'

// Paths as this computer writes them, read by their spelling alone, so that a window needs no system for it. On macOS and Linux a
// backslash is part of a name. A leading "~" stands for the home folder.

/** What a terminal puts a backslash before when it writes a path. */
export const SHELL_ESCAPED = /\\([\s!"#$&'()*,;<=>?@[\\\]^`{|}~])/g

const isWindows = (path: string) => isWindowsPath(path) || path.startsWith('~\\')
const separatorOf = (path: string) => (isWindows(path) && !/^[a-z]:\//i.test(path) ? '\\' : '/')
const isSeparator = (character: string | undefined, windows: boolean) => character === '/' || (windows && character === '\\')

/** Where a path's names begin: behind "/", "C:\" or "\\server\share\"; at 0 for one that starts with a name or "~". */
function rootLength(path: string): number {
  if (!isWindows(path)) return /^\/*/.exec(path)![0].length
  return /^(?:[a-z]:[\\/]*|\\\\[^\\/]+(?:[\\/]+[^\\/]+)?[\\/]*)/i.exec(path)?.[0].length ?? 0
}

/** A path without separators at its end. A root keeps its own. */
function withoutLastSeparators(path: string): string {
  const windows = isWindows(path)
  const root = rootLength(path)
  let end = path.length
  while (end > root && isSeparator(path[end - 1], windows)) end--
  return path.slice(0, end)
}

/** A path that says by its last separator that it means a folder. */
export const isFolderPath = (path: string): boolean => isSeparator(path.at(-1), isWindows(path))

/** The last name of a path; nothing for a root. */
export function nameOfPath(path: string): string {
  const bare = withoutLastSeparators(path)
  const windows = isWindows(path)
  const root = rootLength(path)
  let start = bare.length
  while (start > root && !isSeparator(bare[start - 1], windows)) start--
  return bare.slice(start)
}

/** What a path is called: its last name, or the whole of a root. */
export const nameOf = (path: string): string => nameOfPath(path) || path
/** What a message calls a folder. */
export const folderLabel = nameOf

/** The folder that holds a path. A root is its own. */
export function folderOf(path: string): string {
  const bare = withoutLastSeparators(path)
  return withoutLastSeparators(bare.slice(0, bare.length - nameOfPath(bare).length))
}

/** The way from a folder to a path in it, "" for the folder itself, and nothing for a path outside it. */
export function relativeHostPath(root: string, hostPath: string): string | undefined {
  const below = hostPathWithin(root, hostPath, isWindows(root) ? 'win32' : 'linux')
  return below?.slice(1).replaceAll('/', separatorOf(hostPath))
}

/** A path below a folder, in the folder's own spelling; the folder itself for a way of no names. */
export function joinHostPath(root: string, path: string): string {
  const windows = isWindows(root)
  const names = path.split(windows ? /[\\/]/ : '/').filter(Boolean)
  const from = withoutLastSeparators(root)
  if (!names.length) return from
  const separator = separatorOf(root)
  return from + (isSeparator(from.at(-1), windows) ? '' : separator) + names.join(separator)
}

/** A path as the person reads it: their home folder is "~". */
export function displayHostPath(hostPath: string, home: string | undefined): string {
  const below = home ? relativeHostPath(home, hostPath) : undefined
  // Nobody lives at the top of a disk, whatever the environment says.
  if (below === undefined || !nameOfPath(home!)) return hostPath
  return below === '' ? '~' : `~${separatorOf(home!)}${below}`
}

/** The same without separators at its end, as sentences and tooltips write a path. */
export const displayPath = (path: string, home: string | undefined): string => withoutLastSeparators(displayHostPath(path, home))
