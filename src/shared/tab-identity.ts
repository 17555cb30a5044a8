import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { readHref } from './screen-routes.ts'

/**
 * The search keys that name what an address shows, by its first segment. All others (layout,
 * selection, the folder beside a file) only say how it is shown.
 */
export const IDENTIFYING_SEARCH: Readonly<Partial<Record<string, readonly string[]>>> = {
  chats: ['draft'],
  files: ['file', 'version', 'root', 'path'],
}

/**
 * The one thing an address shows, or nothing where more than one tab may show the like. Two addresses
 * of one identity are one tab's, so a window brings that tab up instead of opening a second. Windows
 * and the main process must agree on it, which is why both ask here.
 */
export function tabIdentityOf(href: string, homeDir?: string): string | undefined {
  const address = readHref(href)
  if (!address || address.segments.length > 2) return undefined
  const { search } = address
  const [first, second] = address.segments
  switch (first) {
    case 'apps':
      return second === undefined ? 'apps' : `app:${second}`
    case 'chats': {
      const draft = search.get('draft')
      return second !== undefined ? `chat:${second}` : draft ? `draft:${draft}` : undefined
    }
    case 'activity':
    case 'extensions':
    case 'release-notes':
      return second === undefined ? first : undefined
    case 'tasks':
      return second === undefined ? undefined : `task:${second}`
    case 'files': {
      if (second !== undefined) return undefined
      const file = search.get('file')
      if (file) return `file:${spelledPath(expandHomePath(search.get('version') || file, homeDir))}`
      const root = expandHomePath(search.get('root') ?? '~', homeDir)
      const path = search.get('path')
      return `folder:${spelledPath(path ? `${root}/${path}` : root)}`
    }
    default:
      return undefined
  }
}

/** Whether an address asks for more than a tab of the same identity shows: a selection, a folder beside a file. */
export function asksMoreThan(asked: string, shown: string): boolean {
  const [wanted, given] = [readHref(asked), readHref(shown)]
  if (!wanted || !given) return false
  const first = wanted.pathname.split('/').find(Boolean) ?? ''
  const identifying = Object.hasOwn(IDENTIFYING_SEARCH, first) ? IDENTIFYING_SEARCH[first]! : []
  return Array.from(wanted.search).some(([key, value]) => !identifying.includes(key) && given.search.get(key) !== value)
}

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
