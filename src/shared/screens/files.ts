import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { withSearch } from './address.ts'
import { screenKind } from './screen-kind.ts'

type ComputerScreen = { kind: 'computer'; root: string; path: string; file?: string; tree?: string; version?: string }

/** A folder of the computer, or a file with the folder beside it. */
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

/** A folder in Files, with the entry of that name selected. */
export const folderHref = (root: string, select?: string) => withSearch(computer.path, { root, select })
/** A file, with the folder shown beside it. */
export const fileHref = (file: string, tree?: string) => withSearch(computer.path, { file, tree })
/** A file with a kept copy of it drawn over it. */
export const versionHref = (file: string, version: string) => withSearch(computer.path, { file, version })

/**
 * One spelling for the writings of one path: no doubled or trailing separators (a root keeps its own),
 * one form for accents, and on Windows, whose disks ignore both, one separator and one letter case.
 */
function spelledPath(path: string): string {
  const isWindows = isWindowsPath(path)
  const isShare = path.startsWith('\\\\')
  const parts = path
    .normalize('NFC')
    .split(isWindows ? /[/\\]+/ : /\/+/)
    .filter(Boolean)
  if (isWindows) return (isShare ? '//' : '') + parts.join('/').toLowerCase() + (parts.length === 1 && !isShare ? '/' : '')
  return (path.startsWith('/') ? '/' : '') + parts.join('/')
}
