import os from 'node:os'
import { fileURLToPath } from 'node:url'
import { SHELL_ESCAPED } from '../../../src/shared/host-path.ts'
import { pathModuleFor } from '../../permissions/places/host-paths.ts'
import { hostPathOf } from '../../shell/paths/spelling.ts'
import { readRefusalOf } from '../disk/refusals.ts'
import { followedPath } from './read-folder.ts'
import type { FolderServices } from './services.ts'

type Typist = { home: string; platform: NodeJS.Platform; tmp: string }

/** Where the path leads that a person typed. */
type LocatedPath =
  | { kind: 'folder' | 'file'; path: string }
  /** `nearest` is the closest folder above it that can be opened. */
  | { kind: 'missing'; path: string; nearest?: string }
  | { kind: 'refused'; path: string; reason: 'account' | 'system' }
  | { kind: 'failed'; path: string; code?: string }

/** Folders that macOS shows at the top of the disk but keeps on another volume. */
const DATA_VOLUME_FIRMLINKS =
  /^\/System\/Volumes\/Data(?=\/(?:Applications|Library|Users|Volumes|cores|home|opt|private|usr\/local)(?:\/|$))/i

/** Turns typed or pasted text into a path as the system writes it. Returns undefined unless the text is an absolute path. */
export function hostPathFromTyped(words: string, { home, platform, tmp }: Typist): string | undefined {
  const paths = pathModuleFor(platform)
  const isWindows = platform === 'win32'
  const typed = words.trim()
  const text = /^(["'])([^]*)\1$/.exec(typed)?.[2].trim() ?? typed
  const named = /^file:/i.test(text) ? pathOfFileUrl(text, isWindows) : isWindows ? text : text.replace(SHELL_ESCAPED, '$1')
  if (!named || named.includes('\0')) return undefined
  let path = named
  if (isWindows ? /^~(?:[\\/]|$)/.test(named) : /^~(?:\/|$)/.test(named)) path = paths.join(home, named.slice(1))
  else if (isWindows) path = ofWindows(named, tmp)
  if (!paths.isAbsolute(path) || (isWindows && /^[\\/](?![\\/])/.test(path))) return undefined
  if (platform === 'darwin') path = path.replace(DATA_VOLUME_FIRMLINKS, '')
  const normal = paths.normalize(path)
  const { root } = paths.parse(normal)
  return normal === root ? normal : normal.replace(isWindows ? /\\+$/ : /\/+$/, '')
}

/** Translates the names that the agent's shell has for drives and for the temporary folder. */
function ofWindows(named: string, tmp: string): string {
  if (/^[a-z]:$/i.test(named)) return `${named}\\`
  const inShell = /^\/(tmp|[a-z])(?=\/|$)/i.exec(named)
  return inShell ? hostPathOf(`/${inShell[1].toLowerCase()}${named.slice(inShell[0].length)}`, 'win32', tmp) : named
}

function pathOfFileUrl(address: string, windows: boolean): string | undefined {
  const url = URL.parse(address)
  if (!url) return undefined
  try {
    const path = decodeURIComponent(url.pathname)
    return !url.host && /^\/~(?:\/|$)/.test(path) ? path.slice(1) : fileURLToPath(url, { windows })
  } catch {
    // The address is from another computer or written by hand, and names no file here.
    return undefined
  }
}

/** Looks for the place that a person typed. If it is missing, tries to open the folders above it, for which macOS may ask the person. */
export async function locateComputerPath(words: string, services: FolderServices): Promise<LocatedPath> {
  const { disk, home, platform } = services
  const typed = hostPathFromTyped(words, { home, platform, tmp: os.tmpdir() })
  if (typed === undefined) return { kind: 'failed', path: words.trim() }
  const path = await followedPath(typed, services)
  try {
    return { kind: (await disk.look('examine', { at: path })).kind, path }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') {
      const nearest = await disk.look('nearestOpenFolder', { at: path }).catch(() => undefined)
      return { kind: 'missing', path, ...(nearest !== undefined && { nearest }) }
    }
    const reason = readRefusalOf(error, platform)
    return reason ? { kind: 'refused', path, reason } : { kind: 'failed', path, ...(code && { code }) }
  }
}
