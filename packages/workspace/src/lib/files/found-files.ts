import type { Stats } from 'node:fs'
import { readdir, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'

// Recognizes files that other programs leave in folders, and files that a sync service hasn't downloaded.

const FILE_MANAGER_RECORDS = new Set([
  '.ds_store',
  '.localized',
  'icon\r',
  'thumbs.db',
  'ehthumbs.db',
  'ehthumbs_vista.db',
  'desktop.ini',
  '.directory',
])

/** Whether a name is that of a small file which file managers leave in the folders they show. */
export const isFileManagerRecord = (name: string) => FILE_MANAGER_RECORDS.has(name.toLowerCase())

/** Removes a folder if it contains nothing but files of file managers. Returns whether it was removed. */
export async function removeFolderLeftEmpty(folder: string): Promise<boolean> {
  try {
    const names = await readdir(folder)
    if (!names.every(isFileManagerRecord)) return false
    for (const name of names) await rm(path.join(folder, name), { force: true })
    await rmdir(folder)
    return true
  } catch {
    return false
  }
}

/** Windows stores smaller files in its file table, where they take up no disk space. */
const SMALLEST_ON_WINDOWS = 1024

/** Whether sync services on this system can show files that aren't downloaded. Linux has none. */
export const canKeepByName = (platform: NodeJS.Platform = process.platform) => platform === 'darwin' || platform === 'win32'

/**
 * Whether a file still has to be downloaded by a sync service, so that reading it would take long. Such a file has a size but takes up no
 * disk space. (On Linux, some file systems report this for ordinary files too.)
 */
export function keptByNameOnly(stats: Pick<Stats, 'size' | 'blocks'>, platform: NodeJS.Platform = process.platform): boolean {
  if (!canKeepByName(platform)) return false
  return stats.blocks === 0 && stats.size > (platform === 'win32' ? SMALLEST_ON_WINDOWS : 0)
}
