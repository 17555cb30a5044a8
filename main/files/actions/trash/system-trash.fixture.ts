import path from 'node:path'
import { moveToLinuxTrash } from '@tesselwick/desktop/system/linux-trash.ts'
import { onTestFinished, vi } from 'vitest'

/** A trash of its own for one test, in which the app also looks. */
export function trashIn(folder: string): (item: string) => Promise<void> {
  const dataHome = path.join(folder, 'data-home')
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  onTestFinished(() => void vi.unstubAllEnvs())
  return async (item) => {
    await moveToLinuxTrash(item, { dataHome, userId: process.getuid?.() ?? 0 })
  }
}
