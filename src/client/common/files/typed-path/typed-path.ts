import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { SHELL_ESCAPED } from '../../../../shared/host-path.ts'

/** A text that was read as a path on this computer. */
export type TypedPath = {
  /** The text as typed, including quotes. */
  typed: string
  /** The path to pass on, spelled as in the text. */
  written: string
  /** `written` without separators at its end, except for a root. */
  shown: string
  /** The text may also be meant as a search. */
  alsoSearch: boolean
}

/** The top-level folders of macOS and Linux. A slash before any other name may also begin a search. */
const SYSTEM_ROOTS = new Set(
  `Applications Library System Users Volumes bin boot cores dev etc home lib lib64 media mnt nix opt private proc root run sbin
  snap srv sys tmp usr var`.split(/\s+/),
)
const WINDOWS_PATH = /^(?:[a-z]:(?:[\\/]|$)|\\\\[^\\/]+[\\/][^\\/]+|\/tmp(?:\/|$))/i

/** Returns the path that a text stands for on a system, given by its platform name, or undefined if it isn't one. */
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

/** Returns the path of a `file:` address, or undefined if it leads to a position within a page. */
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
