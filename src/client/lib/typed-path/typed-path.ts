import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { SHELL_ESCAPED } from '../../../shared/host-path.ts'

/** Words read as a place on this computer. */
export type TypedPath = {
  /** The words as typed, quotes included. */
  typed: string
  /** The path to hand on, in the spelling that the words gave it. */
  written: string
  /** `written` without separators at its end; a root keeps its own. */
  shown: string
  /** The words may as well be meant as a search. */
  alsoSearch: boolean
}

/** What stands at the top of macOS and Linux: under any other name a slash may begin a search. */
const SYSTEM_ROOTS = new Set(
  `Applications Library System Users Volumes bin boot cores dev etc home lib lib64 media mnt nix opt private proc root run sbin
  snap srv sys tmp usr var`.split(/\s+/),
)
const WINDOWS_PATH = /^(?:[a-z]:(?:[\\/]|$)|\\\\[^\\/]+[\\/][^\\/]+|\/tmp(?:\/|$))/i

/** Whether words are a path on a system, by its platform name, and how they are written there. */
export function typedPathOf(words: string, platform: string): TypedPath | undefined {
  const typed = words.trim()
  const quoted = /^(["'])([^]*)\1$/.exec(typed)
  const text = quoted ? quoted[2].trim() : typed
  if (!text) return undefined
  const path = (written: string, mayBeSearch: (shown: string) => boolean = () => false): TypedPath => {
    const shown = withoutEnd(written, platform)
    return { typed, written, shown, alsoSearch: mayBeSearch(shown) }
  }
  if (/^file:/i.test(text)) {
    const written = pathOfFileUrl(text)
    return written === undefined ? undefined : path(written)
  }
  const isWindows = platform === 'win32'
  if (isWindows ? /^~(?:[\\/]|$)/.test(text) : /^~(?:\/|$)/.test(text)) return path(text)
  if (isWindows) {
    if (WINDOWS_PATH.test(text)) return path(text)
    const drive = /^\/([a-z])(?:\/|$)/i.exec(text)
    return drive ? path(text, () => drive[1].toLowerCase() !== 'c') : undefined
  }
  if (!text.startsWith('/')) return undefined
  return path(
    text.replace(SHELL_ESCAPED, '$1'),
    (shown) => /^(?:\/[a-z\d_.-]+)+$/i.test(shown) && !SYSTEM_ROOTS.has(shown.split('/', 2)[1]),
  )
}

/** The path behind a `file:` address, or nothing for one that names a place inside a page. */
function pathOfFileUrl(address: string): string | undefined {
  if (/#[^/]*$/.test(address)) return undefined
  const path = hostPathOfFileUrl(address)
  return path && /^\/~(?:\/|$)/.test(path) ? path.slice(1) : path
}

function withoutEnd(path: string, platform: string): string {
  const bare = path.replace(platform === 'win32' ? /[\\/]+$/ : /\/+$/, '')
  if (bare === '') return path.slice(0, 1)
  return /^[a-z]:$/i.test(bare) && bare !== path ? path.slice(0, 3) : bare
}
