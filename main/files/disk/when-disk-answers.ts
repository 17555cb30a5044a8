import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Disk } from './disk.ts'

/**
 * Settles once the disks of some paths have answered, whatever they said: one that is gone would hold up whoever changes something on
 * it, some for ever. Rejects with ETIMEDOUT.
 */
export async function whenDisksAnswer(paths: readonly string[], disk: Disk): Promise<void> {
  const folders = Map.groupBy(new Set(paths), (at) => path.dirname(at))
  // A path can be the top of another disk. Where a link leads is nobody's business here.
  const looks = Array.from(folders, ([folder, below]) => disk.look('describe', { folder, names: below.map((at) => path.basename(at)) }))
  for (const look of await Promise.allSettled(looks)) {
    if (look.status === 'rejected' && codeOf(look.reason) === 'ETIMEDOUT') throw look.reason
  }
}
