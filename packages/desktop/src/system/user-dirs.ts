import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

const NAMES = {
  DESKTOP: 'desktop',
  DOCUMENTS: 'documents',
  DOWNLOAD: 'downloads',
  PICTURES: 'pictures',
  MUSIC: 'music',
  VIDEOS: 'videos',
  PUBLICSHARE: 'public',
  TEMPLATES: 'templates',
} as const
type UserDirs = Partial<Record<(typeof NAMES)[keyof typeof NAMES], string>>

/** Reads where a Linux desktop keeps the person's folders, which have names in their language. Folders that it doesn't list are left out. */
export async function userDirs(home: string, environment: Record<string, string | undefined> = process.env): Promise<UserDirs> {
  const settings = path.posix.join(environment.XDG_CONFIG_HOME || path.posix.join(home, '.config'), 'user-dirs.dirs')
  const text = await readFile(settings, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  const found = text.split('\n').flatMap((line) => {
    const [, name, folder] = /^\s*XDG_([A-Z]+)_DIR="(.*)"\s*$/.exec(line) ?? []
    const place = folder
      ?.replace(/\\(.)/g, '$1')
      .replace(/^\$HOME(?=\/|$)/, () => home)
      .replace(/(?<=.)\/+$/, '')
    // A folder that is no longer used is listed as the home folder itself.
    const isOwnPlace = place?.startsWith('/') && !isAtOrIn(place, home, 'linux')
    return isOwnPlace && name in NAMES ? [[NAMES[name as keyof typeof NAMES], place]] : []
  })
  return Object.fromEntries(found) as UserDirs
}
