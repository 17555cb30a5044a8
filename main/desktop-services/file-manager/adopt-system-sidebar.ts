import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../base/logger.ts'
import type { MachinePreferences } from '../../base/preferences.ts'
import type { SettingsStore } from '../../base/settings-store.ts'
import type { Disk } from '../../files/disk/disk.ts'
import type { ComputerPlace } from '../../files/places/places.ts'
import { systemSidebarFolders, type SidebarSystem } from './system-sidebar.ts'

type SidebarPlaces = NonNullable<MachinePreferences['sidebarPlaces']>

type Adopting = SidebarSystem & {
  preferences: SettingsStore<MachinePreferences>
  disk: Disk
  computerPlaces: () => Promise<{ pinned: ComputerPlace[] }>
}

/** Copies the folders pinned in the system's file manager to the sidebar of Files, once per computer. Never rejects. */
export async function adoptSystemSidebarOnce({ computerPlaces, disk, preferences, ...system }: Adopting): Promise<void> {
  if (preferences.get('systemSidebarAdopted')) return
  try {
    const listed = await systemSidebarFolders(system)
    if (!listed.length) return
    // On Linux, the file manager lists the person's standard folders by itself, above the pinned ones.
    const defaults = system.platform === 'linux' ? [] : (await computerPlaces()).pinned.filter(({ kind }) => kind !== 'output')
    const isThere = await Promise.all(listed.map((at) => isFolder(at, disk)))
    const folders = listed.filter((_, index) => isThere[index])
    // If all of them are missing, their disk is probably disconnected. Try again next time.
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
    // A disk that doesn't answer in time still counts as there.
    (error) => codeOf(error) === 'ETIMEDOUT',
  )

/**
 * Shows `folders` in their order, and of the default places only those among them. What the person had pinned in Files stays below. Without
 * `defaults`, the default places stay above, unchanged.
 */
function adoptSystemSidebar(
  { order, pinned, unpinned }: SidebarPlaces = { pinned: [], unpinned: [], order: [] },
  folders: readonly string[],
  defaults: readonly string[],
): SidebarPlaces {
  const keyOf = (path: string) => path.normalize('NFC').toLowerCase()
  // These disks ignore case and Unicode form, but Files doesn't. Use the spelling of the default places.
  const spelled = folders.map((folder) => defaults.find((path) => keyOf(path) === keyOf(folder)) ?? folder)
  const without = (paths: readonly string[], others: readonly string[]) => paths.filter((path) => !others.includes(path))
  const wanted = [...spelled, ...without(pinned, spelled)]
  return {
    pinned: wanted,
    unpinned: [...without(unpinned, [...spelled, ...defaults]), ...without(defaults, wanted)],
    order: defaults.length ? [...spelled, ...without(order, spelled)] : order,
  }
}
