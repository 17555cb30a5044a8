import { parse } from 'node:path'
import { shownDisks } from '../../base/disks/mounts.ts'
import { distinct, liveRead } from '../../base/live-read.ts'
import { joinHostPath, nameOf } from '../../../src/shared/host-path.ts'
import { isPresentOn } from '../disk/is-present.ts'
import { inAMoment, UNANSWERED } from './in-a-moment.ts'
import type { ComputerPlace, PlaceServices } from './places.ts'

const MOUNT_LIMIT_MS = 1000
const drive = (name: string, path: string): ComputerPlace => ({ kind: 'drive', name, path })

/** The disks, as the system's file manager lists them. */
export async function drivePlaces(home: string, services: PlaceServices): Promise<ComputerPlace[]> {
  const { mounts, platform, windowsDriveNames } = services
  if (platform === 'darwin') {
    const [volumes, unbrowsable] = await Promise.all([realFolders('/Volumes', services), unbrowsableMounts(services)])
    return volumes.filter(({ path }) => !unbrowsable.has(path))
  }
  if (platform === 'win32') {
    const letters = Array.from('CDEFGHIJKLMNOPQRSTUVWXYZ')
    const there = await Promise.all(letters.map((letter) => hasDrive(`${letter}:\\`, services)))
    const drives = letters.filter((_, at) => there[at]).map((letter) => drive(`${letter}:`, `${letter}:\\`))
    const names = await windowsDriveNames(drives.map(({ path }) => path))
    return drives.map(({ name, path }) => drive(names[path] ?? name, path))
  }
  const disks = personsMounts(home, mounts).map((at) => drive(nameOf(at), at))
  // Those of other accounts can't be reached.
  const there = await Promise.all(disks.map(({ path }) => hasDrive(path, services)))
  return [drive('Root', parse(home).root), ...disks.filter((_, at) => there[at])]
}

const LOOK_EVERY_MS = 2000

/**
 * Streams where the person's disks are, at once and whenever one comes or goes. Only looks where the system lists them, never at a disk.
 * Windows has no such list that could be read often.
 */
export const followDisks = ({ disk, home, mounts, platform }: PlaceServices, signal?: AbortSignal): AsyncGenerator<string[], void, void> =>
  distinct(
    liveRead({
      changes: [
        (onChange) => {
          const timer = setInterval(onChange, LOOK_EVERY_MS).unref()
          return () => clearInterval(timer)
        },
      ],
      read: async () => {
        if (platform === 'linux') return personsMounts(home, mounts)
        return platform === 'darwin' ? disk.look('names', { folder: '/Volumes' }).catch(() => []) : []
      },
      signal,
    }),
  )

const personsMounts = (home: string, mounts: PlaceServices['mounts']) =>
  shownDisks(['/media', '/run/media', '/mnt', home], mounts()).map(({ at }) => at)

/** Mount points that macOS asks the Finder not to show. */
export async function unbrowsableMounts({ run }: Pick<PlaceServices, 'run'>): Promise<Set<string>> {
  const { code, stdout } = await run('/sbin/mount', [], { timeoutMs: MOUNT_LIMIT_MS })
  const mounts = code === 0 ? stdout.split('\n').flatMap((line) => [/ on (.+) \(([^()]*)\)$/.exec(line) ?? []]) : []
  return new Set(mounts.flatMap(([, at, options]) => (options?.split(', ').includes('nobrowse') ? [at] : [])))
}

/** The folders in a folder, each as a disk at its real path. A disk that doesn't answer is listed at its mount point. */
async function realFolders(folder: string, { disk, mountLooks }: PlaceServices): Promise<ComputerPlace[]> {
  const mountedAt = async (at: string): Promise<string | undefined> => {
    const found = await disk.look('examine', { at }).catch(() => undefined)
    return found?.kind === 'folder' ? disk.look('realPath', { at }).catch(() => at) : undefined
  }
  const names = await disk.look('names', { folder }).catch(() => [])
  const places = names
    .filter((name) => !name.startsWith('.'))
    .map(async (name) => {
      const path = joinHostPath(folder, name)
      const real = await inAMoment(path, mountedAt, mountLooks)
      if (real === UNANSWERED) return [drive(name, path)]
      return real === undefined ? [] : [drive(name, real)]
    })
  return (await Promise.all(places)).flat()
}

/** A drive that takes long to answer counts as present. */
async function hasDrive(root: string, { disk, driveLooks }: PlaceServices): Promise<boolean> {
  return (await inAMoment(root, isPresentOn(disk), driveLooks)) !== false
}
