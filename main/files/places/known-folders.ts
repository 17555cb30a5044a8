import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { joinHostPath } from '../../../src/shared/host-path.ts'
import type { Disk } from '../disk/disk.ts'

/**
 * The folders where people keep their things. Each has the system's key for it and its name in the app, which is also the folder's name if
 * the system has no other. Missing folders aren't shown.
 */
export const KNOWN_FOLDERS = [
  ['desktop', 'Desktop'],
  ['documents', 'Documents'],
  ['downloads', 'Downloads'],
  ['pictures', 'Pictures'],
  ['music', 'Music'],
  ['movies', 'Movies'],
  ['videos', 'Videos'],
] as const
type KnownFolderKey = (typeof KNOWN_FOLDERS)[number][0]
type KnownFolders = Partial<Record<KnownFolderKey, string>>

type System = { disk: Disk; home: string; platform: NodeJS.Platform; run: RunProgram }

/** The folders that the system keeps somewhere else: under a translated name on Linux, or often in OneDrive on Windows. */
export async function knownFolders({ disk, home, platform, run }: System): Promise<KnownFolders> {
  if (platform === 'linux') {
    const lines = await disk.look('lines', { at: joinHostPath(home, '.config/user-dirs.dirs') }).catch(() => [])
    return userDirsOf(lines, home)
  }
  if (platform !== 'win32') return {}
  const { code, stdout } = await run('reg.exe', ['query', SHELL_FOLDERS], { timeoutMs: 5000 })
  return code === 0 ? shellFoldersOf(stdout, home) : {}
}

const KEY_OF_USER_DIR = new Map<string, KnownFolderKey>([
  ['DESKTOP', 'desktop'],
  ['DOCUMENTS', 'documents'],
  ['DOWNLOAD', 'downloads'],
  ['PICTURES', 'pictures'],
  ['MUSIC', 'music'],
  ['VIDEOS', 'videos'],
])

/** Parses the lines of `user-dirs.dirs`. A folder that is no longer used is listed as the home folder itself. */
export function userDirsOf(lines: readonly string[], home: string): KnownFolders {
  const found = lines.flatMap((line) => {
    const [, name, folder] = /^\s*XDG_([A-Z]+)_DIR="(.*)"\s*$/.exec(line) ?? []
    const key = KEY_OF_USER_DIR.get(name)
    const path = folder
      ?.replace(/\\(.)/g, '$1')
      .replace(/^\$HOME(?=\/|$)/, home)
      .replace(/(?<=.)\/+$/, '')
    return key && path?.startsWith('/') && path !== home ? [[key, path]] : []
  })
  return Object.fromEntries(found) as KnownFolders
}

const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
const KEY_OF_SHELL_FOLDER = new Map<string, KnownFolderKey>([
  ['Desktop', 'desktop'],
  ['Personal', 'documents'],
  ['{374DE290-123F-4565-9164-39C4925E467B}', 'downloads'],
  ['My Pictures', 'pictures'],
  ['My Music', 'music'],
  ['My Video', 'videos'],
])

/** Parses the registry's answer, which has one line for each value. */
export function shellFoldersOf(answer: string, home: string): KnownFolders {
  const found = answer.split(/\r?\n/).flatMap((line) => {
    const [, name, folder] = /^\s+(.+?)\s+REG_(?:EXPAND_)?SZ\s+(.+?)\s*$/.exec(line) ?? []
    const key = KEY_OF_SHELL_FOLDER.get(name)
    const path = folder?.replace(/^%USERPROFILE%/i, () => expandHomePath('~', home))
    return key && path && !path.includes('%') ? [[key, path]] : []
  })
  return Object.fromEntries(found) as KnownFolders
}
