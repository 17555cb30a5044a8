import type { Disk } from './disk.ts'

/** Whether a file can be read now. If not, don't remember anything concluded from that: access may be granted later. */
export const isReadable = (at: string, disk: Disk): Promise<boolean> =>
  disk.look('firstBytes', { at, count: 1 }).then(
    () => true,
    () => false,
  )
