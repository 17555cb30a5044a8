import { foldCase } from './folder-names.ts'

// Whether a path is in a folder, judged only by how both are written. Rules on what agents may reach, pages and lists all use this one
// answer. Resolve links and Windows' short names in both paths first.

/** Whether a system's disks usually ignore the case of names. */
export const ignoresCase = (platform: NodeJS.Platform): boolean => platform === 'win32' || platform === 'darwin'

/** The root of all shares on Windows, such as `\\server\share`. It is no folder, but what holds in it holds for each of them. */
export const NETWORK_SHARES = '\\\\'

/**
 * The part of a path below a root, spelled as in the path: "/" for the root itself, "/a/b" below it, null outside it.
 * Web pages can't tell the platform, so they must pass it.
 */
export function hostPathWithin(root: string, hostPath: string, platform: NodeJS.Platform = process.platform): string | null {
  const whole = plainPath(hostPath, platform)
  const separator = platform === 'win32' ? '\\' : '/'
  const way = wayBelow(comparedPath(root, platform), ignoresCase(platform) ? foldCase(whole) : whole, separator)
  if (way === undefined) return null
  // Folding can change a text's length, but not its number of names.
  return way === '' ? '/' : `/${whole.split(separator).slice(-way.split(separator).length).join('/')}`
}

export const isAtOrIn = (root: string, hostPath: string, platform?: NodeJS.Platform): boolean =>
  hostPathWithin(root, hostPath, platform) !== null

/** Like `isAtOrIn`, but false for the root itself. */
export function isBelow(root: string, hostPath: string, platform?: NodeJS.Platform): boolean {
  const below = hostPathWithin(root, hostPath, platform)
  return below !== null && below !== '/'
}

/** Gives all spellings with which a system opens the same path one form. */
export function comparedPath(hostPath: string, platform: NodeJS.Platform): string {
  const plain = plainPath(hostPath, platform)
  return ignoresCase(platform) ? foldCase(plain) : plain
}

/**
 * The relative path from a folder to a path within it: "" for the folder itself, nothing outside it. Both must be in the form that
 * `comparedPath` returns.
 */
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

/** A quick test, because every launch compares thousands of paths, and nearly all of them have no such steps. */
const HAS_STEPS = /\/(?:\/|\.\.?(?:\/|$)|$)/
const IS_PLAIN_ON_DRIVE = /^[A-Za-z]:(?:\\[^\\/]*[^\\/. ])+$/

/** Gives a path one spelling, apart from the case of its letters. */
function plainPath(hostPath: string, platform: NodeJS.Platform): string {
  if (platform === 'win32') return plainWindowsPath(hostPath)
  if (hostPath.startsWith('/') && !HAS_STEPS.test(hostPath)) return withoutDataVolume(hostPath, platform)
  const isWhole = hostPath.startsWith('/')
  const names = walked(hostPath.split('/'), isWhole).join('/')
  return isWhole ? withoutDataVolume(`/${names}`, platform) : names || '.'
}

function plainWindowsPath(hostPath: string): string {
  if (hostPath === NETWORK_SHARES || IS_PLAIN_ON_DRIVE.test(hostPath)) return hostPath
  const written = hostPath
    .replaceAll('/', '\\')
    .replace(/^\\\\[?.]\\(?:(UNC\\)|(?=[a-z]:))/i, (_, isShare: string | undefined) => (isShare ? '\\\\' : ''))
  const share = /^\\\\([^\\]+)\\+([^\\]+)/.exec(written)
  const drive = /^[a-z]:/i.exec(written)
  const root = share ? `\\\\${share[1]}\\${share[2]}` : (drive?.[0] ?? '')
  const below = written.slice((share ?? drive)?.[0].length ?? 0)
  const isWhole = root !== '' || below.startsWith('\\')
  // Windows ignores dots and spaces at the end of a name.
  const names = below.split('\\').map((name) => (/^\.\.?$/.test(name) ? name : name.replace(/(?<![. ])[. ]+$/, '')))
  const way = walked(names, isWhole).join('\\')
  return isWhole ? `${root}\\${way}` : way || '.'
}

/** Resolves "." and "..". Nothing is above a root. */
function walked(written: readonly string[], isWhole: boolean): string[] {
  const names: string[] = []
  for (const name of written) {
    if (name === '..' && names.length && names.at(-1) !== '..') names.pop()
    else if (name && name !== '.' && !(name === '..' && isWhole)) names.push(name)
  }
  return names
}
