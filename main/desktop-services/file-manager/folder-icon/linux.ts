import { rm } from 'node:fs/promises'
import path from 'node:path'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import type { IconSystem } from './output-folder-icon.ts'
import { makeFile, stateOfFile } from './own-files.ts'
import { folderPicture } from './pictures.ts'

const ICON_NAME = '.tesselwick-folder.png'
const TIMEOUT_MS = 5000
/** KDE reads a folder's icon from this file. */
const KDE_SETTINGS = Buffer.from(`[Desktop Entry]\nIcon=./${ICON_NAME}\n`)

/**
 * Sets the folder's icon in the way of the current desktop. Leaves it alone if it already has an icon, or if the desktop doesn't support
 * any.
 */
export async function applyLinuxFolderIcon(folder: string, { environment, run }: Pick<IconSystem, 'environment' | 'run'>): Promise<void> {
  const desktop = environment.XDG_CURRENT_DESKTOP?.toLowerCase().split(':').filter(Boolean) ?? []
  if (!desktop.length) return
  const [icon, picture] = [path.join(folder, ICON_NAME), folderPicture('linux')]
  if (desktop.includes('kde')) {
    const settings = path.join(folder, '.directory')
    if ((await stateOfFile(settings, KDE_SETTINGS)) === 'absent' && (await makeFile(icon, picture)) !== 'foreign')
      await makeFile(settings, KDE_SETTINGS)
    return
  }

  const gio = (...args: string[]) => run('gio', args, { timeoutMs: TIMEOUT_MS })
  const told = await gio('info', '-a', 'metadata::custom-icon,metadata::custom-icon-name', folder)
  if (told.code !== 0 || told.stdout.includes('metadata::custom-icon')) return
  const made = await makeFile(icon, picture)
  if (made === 'foreign') return
  const set = await gio('set', '-t', 'string', folder, 'metadata::custom-icon', fileUrlOf(icon))
  // This system can't store the setting, so the picture isn't needed.
  if (set.code !== 0 && made === 'made') await rm(icon)
}
