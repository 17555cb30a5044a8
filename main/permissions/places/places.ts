import { existsSync } from 'node:fs'
import os from 'node:os'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { Level, PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { pathsOf } from './host-paths.ts'
import { iCloudDrivePath } from './icloud.ts'
import { outputFolderPath } from './output-folder.ts'
import { passwordPlaces, signInPlaces, windowsActivityPlaces } from './personal-places.ts'

/** Folders that the settings name by one word, and how the word's level applies to each. */
export type Place = {
  id: PlaceId
  paths: string[]
  /** While the place asks, its folders may be listed without asking. */
  listed?: true
  /** Folders inside that take the level but are never listed freely. */
  unlisted?: string[]
  closedUnlessAllowed?: string[]
  /** Programs keep what they can make again there, and also what they run. */
  readUnlessClosed?: string[]
}

/** What holds until the person sets something else; that of `output` is fixed. */
export const PLACE_DEFAULTS: Record<PlaceId, Level> = {
  output: 'allow',
  desktop: 'ask',
  documents: 'ask',
  downloads: 'ask',
  passwords: 'ask',
  icloud: 'ask',
  drives: 'ask',
  appFiles: 'ask',
  photos: 'ask',
  mediaLibraries: 'ask',
}

/** The places in which people keep what they work on: allowed, they are folders of every chat. */
export const WORK_PLACES: readonly PlaceId[] = ['desktop', 'documents', 'downloads', 'icloud', 'drives']

/** The built-in places of a system, in the order in which the settings show them. */
export function placePaths(home: string = os.homedir(), platform: NodeJS.Platform = process.platform): Place[] {
  const paths = pathsOf(platform)
  const at = (...names: string[]) => names.map((name) => paths.join(home, name))
  const common: Place[] = [
    { id: 'output', paths: [reRooted(outputFolderPath(), home, platform)] },
    { id: 'desktop', paths: at('Desktop') },
    { id: 'documents', paths: at('Documents') },
    { id: 'downloads', paths: at('Downloads') },
    { id: 'passwords', paths: signInPlaces(home, platform), closedUnlessAllowed: passwordPlaces(home, platform) },
  ]
  if (platform === 'darwin')
    return [
      ...common,
      { id: 'icloud', paths: [reRooted(iCloudDrivePath(), home, platform)] },
      { id: 'drives', paths: ['/Volumes'] },
      {
        id: 'appFiles',
        paths: at('Library'),
        listed: true,
        unlisted: at('Library/Containers', 'Library/Group Containers'),
        readUnlessClosed: at('Library/Caches', '.cache'),
      },
      { id: 'photos', paths: at('Pictures/Photos Library.photoslibrary') },
      { id: 'mediaLibraries', paths: at('Music/Music', 'Music/iTunes', 'Movies/TV') },
    ]
  if (platform === 'linux')
    return [
      ...common,
      { id: 'drives', paths: ['/media', '/run/media', '/mnt'] },
      { id: 'appFiles', paths: at('.config', '.local/share', 'snap'), readUnlessClosed: at('.cache') },
    ]
  return [
    ...common,
    { id: 'drives', paths: windowsDrives() },
    { id: 'appFiles', paths: at('AppData'), listed: true, closedUnlessAllowed: windowsActivityPlaces(home) },
  ]
}

/** A folder in this process's home folder, at the same place in another one. */
function reRooted(folder: string, home: string, platform: NodeJS.Platform) {
  const below = hostPathWithin(os.homedir(), folder, platform)
  return below === null ? folder : pathsOf(platform).join(home, below)
}

let drives: { found: string[]; at: number } | undefined
const DRIVES_TTL_MS = 10_000

/** The roots of every drive but the system's. A drive that is slow to answer is asked once in a while only. */
function windowsDrives(): string[] {
  if (process.platform !== 'win32') return []
  if (drives && Date.now() - drives.at < DRIVES_TTL_MS) return drives.found
  const system = (process.env['SystemDrive'] ?? 'C:').charAt(0).toUpperCase()
  const letters = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ').filter((letter) => letter !== system)
  drives = { found: letters.map((letter) => `${letter}:\\`).filter((root) => existsSync(root)), at: Date.now() }
  return drives.found
}
