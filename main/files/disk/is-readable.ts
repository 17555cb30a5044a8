import type { Disk } from './disk.ts'

/** Whether a file can be read now. What is concluded from one that cannot must not be remembered: it may be let in later. */
export const isReadable = (at: string, disk: Disk): Promise<boolean> =>
  disk.look('firstBytes', { at, count: 1 }).then(
    () => true,
    () => false,
  )
