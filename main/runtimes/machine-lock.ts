import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/**
 * Runs the work only if nobody else on this computer holds the same lock file. Otherwise returns undefined without running it. The system
 * holds the lock and releases it when the process ends, however that happens. So no lock is ever left over, and none has to be broken by
 * guessing from its age or owner.
 */
export async function withMachineLock<Answer>(lockFile: string, work: () => Promise<Answer>): Promise<Answer | undefined> {
  mkdirSync(path.dirname(lockFile), { recursive: true })
  const lock = new DatabaseSync(lockFile)
  try {
    if (!isTaken(lock)) return undefined
    return await work()
  } finally {
    lock.close()
  }
}

const SQLITE_BUSY = 5
/** The other bits give details. */
const PRIMARY_CODE = 0xff

function isTaken(lock: DatabaseSync): boolean {
  try {
    lock.exec('BEGIN EXCLUSIVE')
    return true
  } catch (error) {
    if (error instanceof Error && 'errcode' in error && (Number(error.errcode) & PRIMARY_CODE) === SQLITE_BUSY) return false
    throw error
  }
}
