import { existsSync } from 'node:fs'
import os from 'node:os'
import { hostPathWithin, isAtOrIn, NETWORK_SHARES } from '@tesselwick/shared/host-path-within.ts'
import type { Level, PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { personsDisks } from '../../base/disks/mounts.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { homeFolders } from './home-folders.ts'
import { pathModuleFor } from './host-paths.ts'
import { iCloudDrivePath } from './icloud.ts'
import { outputFolderPath } from './output-folder.ts'
import { passwordPlaces, signInPlaces, windowsActivityPlaces } from './closed-to-agents.ts'
import { toldFolders } from './told-folders.ts'

/** A group of folders with one setting, and how its level applies to each folder. */
export type Place = {
  id: PlaceId
  paths: string[]
  /** Where the place was earlier or would usually be. What closes the place or asks for it applies there too, but nothing opens them. */
  formerly?: string[]
  /** While the level is `ask`, these folders may still be listed without asking. */
  listed?: true
  /** Folders inside with the same level, which may never be listed without asking. */
  unlisted?: string[]
  closedUnlessAllowed?: string[]
  /** Caches. They also hold files that programs run, so agents may read but not change them. */
  readUnlessClosed?: string[]
}

/** The levels until the person chooses others. That of `output` can't be changed. */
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

/** The places where people keep their work. Those that are allowed count as folders of every chat. */
export const WORK_PLACES: readonly PlaceId[] = ['desktop', 'documents', 'downloads', 'icloud', 'drives']

/** The built-in places of a system, in the order of the settings. */
export function placePaths(home: string = os.homedir(), platform: NodeJS.Platform = process.platform): Place[] {
  const paths = pathModuleFor(platform)
  const at = (...names: string[]) => names.map((name) => paths.join(home, name))
  const told = toldFolders(home)
  const common: Place[] = [
    { id: 'output', paths: [reRooted(outputFolderPath(), home, platform)] },
    ...KNOWN_PLACES.map(([id, name]) => knownPlace(id, paths.join(home, name), told)),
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
      { id: 'drives', paths: [...DISK_FOLDERS, ...disksElsewhere(home)] },
      { id: 'appFiles', paths: at('.config', '.local/share', 'snap'), readUnlessClosed: at('.cache') },
    ]
  return [
    ...common,
    { id: 'drives', paths: [...windowsDrives(), NETWORK_SHARES] },
    { id: 'appFiles', paths: at('AppData'), listed: true, closedUnlessAllowed: windowsActivityPlaces(home) },
  ]
}

const KNOWN_PLACES = [
  ['desktop', 'Desktop'],
  ['documents', 'Documents'],
  ['downloads', 'Downloads'],
] as const

/** Systems translate the names of these folders, and people move them, for example into a cloud folder. */
function knownPlace(id: (typeof KNOWN_PLACES)[number][0], usual: string, told: ReturnType<typeof toldFolders>): Place {
  const now = told?.now[id] ?? usual
  return { id, paths: [now], formerly: [usual, ...(told?.earlier[id] ?? [])].filter((folder) => folder !== now) }
}

/** Translates a folder in this process's home folder to the same place in another home folder. */
function reRooted(folder: string, home: string, platform: NodeJS.Platform) {
  const below = hostPathWithin(os.homedir(), folder, platform)
  return below === null ? folder : pathModuleFor(platform).join(home, below)
}

/** Disks and sticks usually appear in these folders. They count even while nothing is there, so that a stick is covered from the start. */
const DISK_FOLDERS = ['/media', '/run/media', '/mnt']

function disksElsewhere(home: string): string[] {
  if (!hasWorkspaceConfig()) return []
  const disks = personsDisks(homeFolders(home)).map(({ at }) => at)
  return disks.filter((disk) => !DISK_FOLDERS.some((folder) => isAtOrIn(folder, disk)))
}

let drives: { found: string[]; at: number } | undefined
const DRIVES_TTL_MS = 10_000

/** The roots of all drives except the system's. A drive that is slow to answer is checked only now and then. */
function windowsDrives(): string[] {
  if (process.platform !== 'win32') return []
  if (drives && Date.now() - drives.at < DRIVES_TTL_MS) return drives.found
  const system = (process.env['SystemDrive'] ?? 'C:').charAt(0).toUpperCase()
  const letters = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ').filter((letter) => letter !== system)
  drives = { found: letters.map((letter) => `${letter}:\\`).filter((root) => existsSync(root)), at: Date.now() }
  return drives.found
}
