import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { isLinux } from '../os-conventions.ts'
import { withSearch } from './address.ts'
import { screenKind } from './screen-kind.ts'

type ComputerScreen = { kind: 'computer'; root: string; path: string; file?: string; tree?: string; version?: string }

/** A folder on this computer, or a file next to its folder. */
export const computer = screenKind({
  path: '/files',
  read({ search }): ComputerScreen {
    const given = (key: 'file' | 'tree' | 'version') => (search.has(key) ? { [key]: search.get(key)! } : {})
    const folder = { root: search.get('root') ?? '~', path: search.get('path') ?? '' }
    return { kind: 'computer', ...folder, ...given('file'), ...given('tree'), ...given('version') }
  },
  identityOf({ search }, homeDir) {
    const file = search.get('file')
    if (file) return `file:${spelledPath(expandHomePath(search.get('version') || file, homeDir))}`
    const root = expandHomePath(search.get('root') ?? '~', homeDir)
    const path = search.get('path')
    return `folder:${spelledPath(path ? `${root}/${path}` : root)}`
  },
  identifying: ['file', 'version', 'root', 'path'],
  besideChats: true,
})

/** Returns the address of a folder in Files, with the given entry selected. */
export const folderHref = (root: string, select?: string) => withSearch(computer.path, { root, select })
/** Returns the address of a file. `tree` is the folder shown next to it. */
export const fileHref = (file: string, tree?: string) => withSearch(computer.path, { file, tree })
/** Returns the address of an earlier version of a file. */
export const versionHref = (file: string, version: string) => withSearch(computer.path, { file, version })

/**
 * Returns one spelling for all notations of a path: without doubled or trailing separators (except in a root) and, on Windows, with
 * one kind of separator and in lower case. Accents get one form, but for Linux, where two files can differ in that alone.
 */
function spelledPath(path: string): string {
  const isWindows = isWindowsPath(path)
  const isShare = path.startsWith('\\\\')
  const parts = (isLinux() ? path : path.normalize('NFC')).split(isWindows ? /[/\\]+/ : /\/+/).filter(Boolean)
  if (isWindows) return (isShare ? '//' : '') + parts.join('/').toLowerCase() + (parts.length === 1 && !isShare ? '/' : '')
  return (path.startsWith('/') ? '/' : '') + parts.join('/')
}
