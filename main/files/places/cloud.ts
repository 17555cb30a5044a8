import { joinHostPath, nameOf } from '../../../src/shared/host-path.ts'
import { compareNames } from '../../../src/shared/name-order.ts'
import type { ComputerPlace, PlaceServices } from './places.ts'

/** The names of services whose folders are called something else, keyed by how the folder's name begins. */
const CLOUD_STORAGE_NAMES = new Map([
  ['GoogleDrive', 'Google Drive'],
  ['ProtonDrive', 'Proton Drive'],
  ['iCloud', 'iCloud Drive'],
])

const cloud = (name: string, path: string): ComputerPlace => ({ kind: 'cloud', name, path })

/** The folders of cloud services. A link to a folder that macOS provides for a service counts as that folder. */
export async function cloudPlaces(home: string, services: PlaceServices): Promise<ComputerPlace[]> {
  const { disk, environment, platform } = services
  const provided = platform === 'darwin' ? await cloudStoragePlaces(home, services) : []
  const named = platform === 'win32' ? ['OneDriveConsumer', 'OneDriveCommercial', 'OneDrive'] : []
  const candidates = [
    ...named.flatMap((name) => environment[name] || []).map((path) => cloud(nameOf(path), path)),
    cloud('Dropbox', joinHostPath(home, 'Dropbox')),
    cloud('Box', joinHostPath(home, 'Box')),
    ...(platform === 'win32' ? [cloud('iCloud Drive', joinHostPath(home, 'iCloudDrive'))] : []),
  ]
  const kept = await Promise.all(
    candidates.map(async (place) => {
      if (!(await services.isPresent(place.path))) return []
      const real = await disk.look('realPath', { at: place.path }).catch(() => place.path)
      return provided.some(({ path }) => path === real) ? [] : [place]
    }),
  )
  return withoutRepeats([...provided, ...kept.flat()])
}

/**
 * The folders that macOS provides for cloud services. Each is named after its service, and after the account too if a service has several.
 */
export async function cloudStoragePlaces(home: string, { disk }: Pick<PlaceServices, 'disk'>): Promise<ComputerPlace[]> {
  const folder = joinHostPath(home, 'Library/CloudStorage')
  const names = await disk.look('names', { folder }).catch(() => [])
  const found = names
    .filter((name) => !name.startsWith('.'))
    .map((name) => {
      const [start] = name.split('-', 1)
      return { account: name.slice(start.length + 1), path: joinHostPath(folder, name), service: CLOUD_STORAGE_NAMES.get(start) ?? start }
    })
  return found
    .map(({ account, path, service }) => {
      const isOneOfSeveral = found.filter((other) => other.service === service).length > 1
      return cloud(account && isOneOfSeveral ? `${service} (${account})` : service, path)
    })
    .toSorted((one, other) => compareNames(one.name, other.name))
}

/** Keeps only the first place for each path. */
export const withoutRepeats = (places: readonly ComputerPlace[]): ComputerPlace[] =>
  places.filter(({ path }, at) => places.findIndex((place) => place.path === path) === at)
