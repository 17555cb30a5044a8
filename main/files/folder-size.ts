import os from 'node:os'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { thisDisk, type Disk } from './disk/disk.ts'
import type { FolderSize } from './disk/looks.ts'
import { GUARDED_IN_HOME } from './folders/read-folder.ts'

type SizeOptions = {
  disk?: Disk
  signal?: AbortSignal
  skipped?: readonly string[]
}

/**
 * The size of everything in a folder, in bytes; null if it can't be read. If the disk stops answering, returns what was counted by then.
 */
export async function folderSize(
  folder: string,
  { disk = thisDisk, signal, skipped = folderSizeSkips() }: SizeOptions = {},
): Promise<FolderSize | null> {
  let soFar: FolderSize | null = null
  try {
    return await disk.look('folderSize', { folder, skipped: [...skipped] }, (size) => void (soFar = size), signal)
  } catch (error) {
    if (codeOf(error) === 'ETIMEDOUT') return soFar
    throw error
  }
}

/** Looking into these folders would make macOS ask the person for permission, or download files that aren't on this computer. */
function folderSizeSkips(platform: NodeJS.Platform = process.platform, home: string = os.homedir()): string[] {
  const guarded = [...GUARDED_IN_HOME, 'Library/Containers', 'Library/Group Containers', 'Pictures/Photos Library.photoslibrary']
  return platform === 'darwin' ? guarded.map((name) => path.posix.join(home, name)) : []
}
