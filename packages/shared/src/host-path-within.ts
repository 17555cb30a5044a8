import { foldCase } from './folder-names.ts'

// Whether a path lies in a folder, by their spelling alone: the one answer for rules on what agents may reach, for pages and for lists.
// What only a disk can tell (links, Windows' short names) is looked up before, for both.

/** Systems whose disks take a name in other letters' case for the same. */
export const ignoresCase = (platform: NodeJS.Platform): boolean => platform === 'win32' || platform === 'darwin'

/**
 * The part of a path below a root, in the path's own spelling: "/" for the root itself, "/a/b" below it, null outside it.
 * A page knows no platform of its own, and has to name it.
 */
export function hostPathWithin(root: string, hostPath: string, platform: NodeJS.Platform = process.platform): string | null {
  const whole = plainPath(hostPath, platform)
  const separator = platform === 'win32' ? '\\' : '/'
  const way = wayBelow(comparedPath(root, platform), ignoresCase(platform) ? foldCase(whole) : whole, separator)
  if (way === undefined) return null
  // Folded text can be longer or shorter, but has as many names.
  return way === '' ? '/' : `/${whole.split(separator).slice(-way.split(separator).length).join('/')}`
}

export const isAtOrIn = (root: string, hostPath: string, platform?: NodeJS.Platform): boolean =>
  hostPathWithin(root, hostPath, platform) !== null

/** The same without the root itself. */
export function isBelow(root: string, hostPath: string, platform?: NodeJS.Platform): boolean {
  const below = hostPathWithin(root, hostPath, platform)
  return below !== null && below !== '/'
}

/** One form for all spellings by which a system opens the same path. */
export function comparedPath(hostPath: string, platform: NodeJS.Platform): string {
  const plain = plainPath(hostPath, platform)
  return ignoresCase(platform) ? foldCase(plain) : plain
}

/** The way from a folder to a path in it, "" for the folder itself, and nothing outside; both in their compared form. */
export function wayBelow(folder: string, path: string, separator: '/' | '\\'): string | undefined {
  if (!path.startsWith(folder)) return undefined
  if (path.length === folder.length) return ''
  if (folder.endsWith(separator)) return path.slice(folder.length)
  return path[folder.length] === separator ? path.slice(folder.length + 1) : undefined
}

/** macOS shows its Data volume a second time, below this folder. */
const DATA_VOLUME = /^\/System\/Volumes\/Data(?=\/|$)/i
export const withoutDataVolume = (hostPath: string, platform: NodeJS.Platform = 'darwin'): string =>
  platform === 'darwin' ? hostPath.replace(DATA_VOLUME, '') || '/' : hostPath

/** Each start of a program compares thousands of paths, nearly all of which have none of these. */
const HAS_STEPS = /\/(?:\/|\.\.?(?:\/|$)|$)/
const IS_PLAIN_ON_DRIVE = /^[A-Za-z]:(?:\\[^\\/]*[^\\/. ])+$/

/** A path without what may be written in several ways, but for letters. */
function plainPath(hostPath: string, platform: NodeJS.Platform): string {
  if (platform === 'win32') return plainWindowsPath(hostPath)
  if (hostPath.startsWith('/') && !HAS_STEPS.test(hostPath)) return withoutDataVolume(hostPath, platform)
  const isWhole = hostPath.startsWith('/')
  const names = walked(hostPath.split('/'), isWhole).join('/')
  return isWhole ? withoutDataVolume(`/${names}`, platform) : names || '.'
}

function plainWindowsPath(hostPath: string): string {
  if (IS_PLAIN_ON_DRIVE.test(hostPath)) return hostPath
  const written = hostPath
    .replaceAll('/', '\\')
    .replace(/^\\\\[?.]\\(?:(UNC\\)|(?=[a-z]:))/i, (_, isShare: string | undefined) => (isShare ? '\\\\' : ''))
  const share = /^\\\\([^\\]+)\\+([^\\]+)/.exec(written)
  const drive = /^[a-z]:/i.exec(written)
  const root = share ? `\\\\${share[1]}\\${share[2]}` : (drive?.[0] ?? '')
  const below = written.slice((share ?? drive)?.[0].length ?? 0)
  const isWhole = root !== '' || below.startsWith('\\')
  // Windows drops dots and blanks at the end of a name.
  const names = below.split('\\').map((name) => (/^\.\.?$/.test(name) ? name : name.replace(/(?<![. ])[. ]+$/, '')))
  const way = walked(names, isWhole).join('\\')
  return isWhole ? `${root}\\${way}` : way || '.'
}

/** The names that are left once "." and ".." were walked. Nothing lies above a root. */
function walked(written: readonly string[], isWhole: boolean): string[] {
  const names: string[] = []
  for (const name of written) {
    if (name === '..' && names.length && names.at(-1) !== '..') names.pop()
    else if (name && name !== '.' && !(name === '..' && isWhole)) names.push(name)
  }
  return names
}
