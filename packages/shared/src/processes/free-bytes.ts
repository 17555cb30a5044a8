import { statfsSync, type StatsFs } from 'node:fs'
import { statfs } from 'node:fs/promises'

/** The free space in what a disk tells of itself. Undefined if it doesn't say, like many network drives: then only writing can tell. */
const freeIn = ({ bavail, blocks, bsize }: StatsFs) => (blocks > 0 ? bavail * bsize : undefined)

/** Returns the free space of the disk with this folder, if it says. Rejects if the disk can't be asked. */
export const askFreeBytes = async (folder: string): Promise<number | undefined> => freeIn(await statfs(folder))

/** The same at once. Also undefined if the disk can't be asked: the next write will report the problem. */
export function freeBytes(folder: string): number | undefined {
  try {
    return freeIn(statfsSync(folder))
  } catch {
    return undefined
  }
}
