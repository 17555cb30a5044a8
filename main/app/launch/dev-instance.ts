import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { logger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { IS_DEVELOPMENT } from './build.ts'

/** A process that takes longer to end has hung. */
const PREVIOUS_DEV_INSTANCE_WAIT_MS = 10_000
const LOOK_EVERY_MS = 100

type DevInstance = { pid: number; ppid: number }

/**
 * Waits for the previous process to end. A development server restarts the app at once, while the old process still has the windows' web
 * storage open. Call it before the first window opens.
 */
export async function waitForPreviousDevInstance(given: {
  /** The folder with the web storage of this workspace's windows. */
  sessionDir: string
  own?: DevInstance
  isDevelopment?: boolean
  waitMs?: number
}): Promise<void> {
  const { sessionDir, own = { pid: process.pid, ppid: process.ppid }, isDevelopment = IS_DEVELOPMENT } = given
  if (!isDevelopment) return
  mkdirSync(sessionDir, { recursive: true })
  const file = path.join(sessionDir, 'dev-instance.json')
  const previous = readDevInstance(file)
  if (previous && previous.pid !== own.pid) {
    if (previous.ppid === own.ppid) {
      const until = performance.now() + (given.waitMs ?? PREVIOUS_DEV_INSTANCE_WAIT_MS)
      while (isProcessAlive(previous.pid) && performance.now() < until) await pause(LOOK_EVERY_MS)
    } else if (isProcessAlive(previous.pid)) {
      logger.warn(
        `Another dev instance (pid ${previous.pid}) holds this workspace's app session; this window's localStorage will not persist.`,
      )
    }
  }
  writeWholeFile(file, JSON.stringify({ pid: own.pid, ppid: own.ppid }))
}

export function readDevInstance(file: string): DevInstance | undefined {
  const read = readJsonRecordSync(file)
  if (read.kind !== 'read') return undefined
  const { pid, ppid } = read.record
  return typeof pid === 'number' && typeof ppid === 'number' ? { pid, ppid } : undefined
}
