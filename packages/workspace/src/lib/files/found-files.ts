import type { Stats } from 'node:fs'
import { readdir, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'

// What files are that other programs left or hold in a folder.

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

/** Removes a folder that holds nothing but file managers' records, and answers whether it is gone. */
export async function removeFolderLeftEmpty(folder: string): Promise<boolean> {
  try {
    const names = await readdir(folder)
    if (!names.every(isFileManagerRecord)) return false
    for (const name of names) await rm(path.join(folder, name), { force: true })
    await rmdir(folder)
    return true
  } catch {
    // Not there, not to be read, or written to meanwhile: what is left stays.
    return false
  }
}

/** Windows keeps smaller files inside its file table, where they take no room of their own. */
const SMALLEST_ON_WINDOWS = 1024

/** Whether sync services can keep files by name only here. Linux has no such files. */
export const canKeepByName = (platform: NodeJS.Platform = process.platform) => platform === 'darwin' || platform === 'win32'

/**
 * Whether a sync service keeps a file by name only, so that reading it would download it: it has a
 * size, yet takes no room on the disk. (Some file systems of Linux report no room for files that are
 * all on the disk.)
 */
export function keptByNameOnly(stats: Pick<Stats, 'size' | 'blocks'>, platform: NodeJS.Platform = process.platform): boolean {
  if (!canKeepByName(platform)) return false
  return stats.blocks === 0 && stats.size > (platform === 'win32' ? SMALLEST_ON_WINDOWS : 0)
}
