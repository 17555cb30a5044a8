import path from 'node:path'
import { moveToLinuxTrash } from '@tesselwick/desktop/system/linux-trash.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { onTestFinished, vi } from 'vitest'

/** A trash of its own for one test, in which the app also looks. */
export function trashIn(folder: string): (thing: Pick<Place, 'at'>) => Promise<void> {
  const dataHome = path.join(folder, 'data-home')
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  onTestFinished(() => void vi.unstubAllEnvs())
  return async ({ at }) => {
    await moveToLinuxTrash(at, { dataHome, userId: process.getuid?.() ?? 0 })
  }
}
