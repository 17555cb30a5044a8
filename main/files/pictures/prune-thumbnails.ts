import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { readdir, rm } from '../../base/files/own-data.ts'
import { logger } from '../../base/logger.ts'

/** How much a folder of pictures may hold. Each new version of a file leaves the old pictures behind, so there is an age limit too. */
type Keep = { ms: number; count: number; bytes: number }

const KEEP: Keep = { ms: 60 * 24 * 60 * 60 * 1000, count: 40_000, bytes: 1024 ** 3 }
const AT_ONCE = 16

/** Deletes the oldest pictures. Never rejects. */
export async function pruneThumbnails(dir: string, keep: Keep = KEEP): Promise<void> {
  try {
    const names = await readdir(dir).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return []
      throw error
    })
    const entries = await fewAtOnce(names, AT_ONCE, async (name) => {
      const file = path.join(dir, name)
      const { mtimeMs, size } = await stat(file).catch(() => ({ mtimeMs: 0, size: 0 }))
      return { file, mtimeMs, size }
    })
    let count = entries.length
    let bytes = entries.reduce((sum, { size }) => sum + size, 0)
    const eldest = Date.now() - keep.ms
    for (const { file, mtimeMs, size } of entries.toSorted((one, other) => one.mtimeMs - other.mtimeMs)) {
      if (mtimeMs >= eldest && count <= keep.count && bytes <= keep.bytes) return
      await rm(file, { force: true })
      count--
      bytes -= size
    }
  } catch (error) {
    logger.warn(`Could not prune ${dir}: ${String(error)}`)
  }
}
