import type { Disk } from './disk.ts'

/** Whether something is at a path and can be looked at. */
export const isPresentOn =
  (disk: Pick<Disk, 'look'>) =>
  (at: string): Promise<boolean> =>
    disk.look('examine', { at }).then(
      () => true,
      () => false,
    )
