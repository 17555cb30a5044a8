import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../base/logger.ts'
import type { MachinePreferences } from '../../base/preferences.ts'
import type { SettingsStore } from '../../base/settings-store.ts'
import type { Disk } from '../../files/disk/disk.ts'
import type { ComputerPlaces } from '../../files/places/places.ts'
import { systemSidebarFolders, type SidebarSystem } from './system-sidebar.ts'

type SidebarPlaces = NonNullable<MachinePreferences['sidebarPlaces']>

type Adopting = SidebarSystem & {
  preferences: SettingsStore<MachinePreferences>
  disk: Disk
  computerPlaces: ComputerPlaces['computerPlaces']
}

/** Once for each computer, the side of Files takes over what the system's file manager has pinned to its own. It never rejects. */
export async function adoptSystemSidebarOnce({ computerPlaces, disk, preferences, ...system }: Adopting): Promise<void> {
  if (preferences.get('systemSidebarAdopted')) return
  try {
    const listed = await systemSidebarFolders(system)
    if (!listed.length) return
    // Linux lists the person's own folders by itself, above what they pinned.
    const defaults = system.platform === 'linux' ? [] : (await computerPlaces()).pinned.filter(({ kind }) => kind !== 'output')
    const isThere = await Promise.all(listed.map((at) => isFolder(at, disk)))
    const folders = listed.filter((_, index) => isThere[index])
    // A disk that is away with all of them comes back.
    if (!folders.length) return
    const places = adoptSystemSidebar(
      preferences.get('sidebarPlaces'),
      folders,
      defaults.map(({ path }) => path),
    )
    preferences.change({ sidebarPlaces: places, systemSidebarAdopted: true })
  } catch (error) {
    logger.warn("Could not read the system's sidebar pins", error)
  }
}

const isFolder = (at: string, disk: Disk) =>
  disk.look('examine', { at }).then(
    ({ kind }) => kind === 'folder',
    // One that does not answer is not gone.
    (error) => codeOf(error) === 'ETIMEDOUT',
  )

/**
 * Shows `folders` in their order, and of the default places only those among them. What the person had pinned in Files stays, below.
 * Without defaults given, those stay as they are, above.
 */
function adoptSystemSidebar(
  { order, pinned, unpinned }: SidebarPlaces = { pinned: [], unpinned: [], order: [] },
  folders: readonly string[],
  defaults: readonly string[],
): SidebarPlaces {
  const keyOf = (path: string) => path.normalize('NFC').toLowerCase()
  // These disks don't tell one spelling from another, and Files does.
  const spelled = folders.map((folder) => defaults.find((path) => keyOf(path) === keyOf(folder)) ?? folder)
  const without = (paths: readonly string[], others: readonly string[]) => paths.filter((path) => !others.includes(path))
  const wanted = [...spelled, ...without(pinned, spelled)]
  return {
    pinned: wanted,
    unpinned: [...without(unpinned, [...spelled, ...defaults]), ...without(defaults, wanted)],
    order: defaults.length ? [...spelled, ...without(order, spelled)] : order,
  }
}
