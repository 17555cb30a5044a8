import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Disk } from './disk.ts'

/**
 * Settles once the disks of some paths have answered, whatever they said. Wait for this before changing anything on them: a disk that is
 * gone can block an operation for ever. Rejects with ETIMEDOUT.
 */
export async function whenDisksAnswer(paths: readonly string[], disk: Disk): Promise<void> {
  const folders = Map.groupBy(new Set(paths), (at) => path.dirname(at))
  // The path itself may be the top of another disk, so it is looked at as an entry of its folder. Links needn't be followed.
  const looks = Array.from(folders, ([folder, below]) => disk.look('describe', { folder, names: below.map((at) => path.basename(at)) }))
  for (const look of await Promise.allSettled(looks)) {
    if (look.status === 'rejected' && codeOf(look.reason) === 'ETIMEDOUT') throw look.reason
  }
}
