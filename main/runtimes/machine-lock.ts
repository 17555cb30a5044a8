import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/**
 * Runs the work while no other process of this computer, nor another caller here, does work under the same lock file. Answers
 * nothing, and runs nothing, where somebody does. The system itself holds the lock and lets go of it when the process
 * ends, however it ends: no lock is ever left over, so none has to be judged by its age or its holder and taken away.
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
/** The rest of a code says in which way. */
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
