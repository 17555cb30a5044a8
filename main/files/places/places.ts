import { parse } from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { joinHostPath, nameOf } from '../../../src/shared/host-path.ts'
import { iCloudDrivePath } from '../../permissions/places/icloud.ts'
import { knownFolders, type KnownFolders } from '../../permissions/places/known-folders.ts'
import type { Disk } from '../disk/disk.ts'
import { isPresentOn } from '../disk/is-present.ts'
import { cloudPlaces, withoutRepeats } from './cloud.ts'
import { drivePlaces, followDisks } from './drives.ts'
import { inAMoment, UNANSWERED, type Looks } from './in-a-moment.ts'
import { createWindowsDriveNames } from './windows-drives.ts'

/** A place from which to start browsing the computer. */
export type ComputerPlace = { kind: 'output' | 'home' | 'folder' | 'cloud' | 'drive'; name: string; path: string }
type ComputerDrive = { name: string; path: string; space?: DiskSpace }
/** In bytes. */
type DiskSpace = { size: number; free: number }

type System = {
  disk: Disk
  platform: NodeJS.Platform
  home: string
  run: RunProgram
  environment: Record<string, string | undefined>
  /** The folder for what the app makes for the person; undefined until a workspace is open. */
  outputFolder: () => string | undefined
  /** The mount table. */
  mounts?: typeof mounts
}

/** Each has the system's key for it, if it can be somewhere else, and its name in the app. Missing folders aren't shown. */
const SHOWN_FOLDERS: readonly { key?: keyof KnownFolders; name: string }[] = [
  { key: 'desktop', name: 'Desktop' },
  { key: 'documents', name: 'Documents' },
  { key: 'downloads', name: 'Downloads' },
  { key: 'pictures', name: 'Pictures' },
  { key: 'music', name: 'Music' },
  { name: 'Movies' },
  { key: 'videos', name: 'Videos' },
]

/** The system, with what is kept between two calls: running looks and the names of Windows' drives. */
export type PlaceServices = Required<System> & {
  isPresent: (hostPath: string) => Promise<boolean>
  mountLooks: Looks<string | undefined>
  driveLooks: Looks<boolean>
  windowsDriveNames: (roots: readonly string[]) => Promise<Record<string, string>>
}

type ComputerPlaces = {
  /**
   * The folders that the sidebar shows until the person changes them, the cloud services and disks, and where the system says that it keeps
   * the person's folders. `mounts` are the folders in which something is mounted.
   */
  computerPlaces: () => Promise<{ knownFolders: string[]; mounts: string[]; pinned: ComputerPlace[]; volumes: ComputerPlace[] }>
  computerDrives: () => Promise<ComputerDrive[]>
  followDisks: (signal?: AbortSignal) => ReturnType<typeof followDisks>
}

export function createComputerPlaces(system: System): ComputerPlaces {
  const { disk, home, outputFolder, platform, run } = system
  const presenceLooks: Looks<boolean> = new Map()
  const spaceLooks: Looks<DiskSpace | undefined> = new Map()
  const examine = isPresentOn(disk)
  const services: PlaceServices = {
    mounts,
    ...system,
    // Only checks that the folder exists. Looking into a guarded folder would make macOS ask the person.
    isPresent: async (hostPath) => (await inAMoment(hostPath, examine, presenceLooks)) === true,
    mountLooks: new Map(),
    driveLooks: new Map(),
    windowsDriveNames: createWindowsDriveNames(run),
  }

  /** The first look also starts the disk process. Do that before the time limit for the disks begins. */
  const begun = () => disk.look('realPath', { at: parse(home).root }).catch(() => undefined)
  async function there(places: ComputerPlace[]): Promise<ComputerPlace[]> {
    const found = await Promise.all(places.map(({ path }) => inAMoment(path, examine, presenceLooks)))
    // A folder that doesn't answer may still exist.
    return places.filter((_, at) => found[at] !== false)
  }

  return {
    followDisks: (signal) => followDisks(services, signal),
    async computerPlaces() {
      await begun()
      const output = outputFolder()
      const known = (await knownFolders(system)) ?? {}
      const candidates: ComputerPlace[] = [
        ...(output === undefined ? [] : [{ kind: 'output' as const, name: nameOf(output), path: output }]),
        { kind: 'home', name: nameOf(home), path: home },
        ...SHOWN_FOLDERS.map(({ key, name }) => ({
          kind: 'folder' as const,
          name,
          path: (key && known[key]) ?? joinHostPath(home, name),
        })),
      ]
      const iCloudDrive: ComputerPlace[] = platform === 'darwin' ? [{ kind: 'cloud', name: 'iCloud Drive', path: iCloudDrivePath() }] : []
      const [pinned, ...volumes] = await Promise.all([
        there(candidates),
        there(iCloudDrive),
        cloudPlaces(home, services),
        drivePlaces(home, services),
      ])
      const mounted = services.mounts().map(({ at }) => at)
      return { knownFolders: Object.values(known), mounts: mounted, pinned: withoutRepeats(pinned), volumes: volumes.flat() }
    },
    async computerDrives() {
      await begun()
      const spaceOf = (at: string) => disk.look('space', { at }).catch(() => undefined)
      const drives = await drivePlaces(home, services)
      return Promise.all(
        drives.map(async ({ name, path }) => {
          const space = await inAMoment(path, spaceOf, spaceLooks)
          return { name, path, ...(space && space !== UNANSWERED && { space }) }
        }),
      )
    },
  }
}
