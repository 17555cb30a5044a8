import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { LostReason } from '@tesselwick/shared/setup.ts'
import { keptByNameOnly } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { lostFor } from '../opening/launch-verdict.ts'

/** A sleeping disk takes some seconds to start. */
const REACH_TIMEOUT_MS = 10_000

type Reached = { kind: 'ready' } | { kind: 'lost'; reason: LostReason }
type Reading = { answer: Promise<Reached>; isOnlineOnly: boolean }

const readings = new Map<string, Reading>()

/**
 * Checks whether a folder answers, and reads the record of the workspace in it, if any. This doesn't block the main thread, because a cloud
 * service may have to download the record first, and a disconnected drive may hang. Afterwards the folder can safely be read synchronously.
 */
export async function reachWorkspaceRecord(folder: string, waitMs: number = REACH_TIMEOUT_MS): Promise<Reached> {
  const file = path.join(workspaceLayout(folder).dataDir, 'workspace.json')
  let reading = readings.get(file)
  if (!reading) {
    const begun: Reading = { answer: Promise.resolve({ kind: 'ready' }), isOnlineOnly: false }
    begun.answer = readOnce(folder, file, begun).finally(() => readings.delete(file))
    readings.set(file, begun)
    reading = begun
  }
  return withinTimeout(reading.answer, waitMs, () => ({
    kind: 'lost',
    reason: readings.get(file)?.isOnlineOnly ? 'cloud' : lostFor('ETIMEDOUT'),
  }))
}

async function readOnce(folder: string, file: string, reading: Reading): Promise<Reached> {
  const lost = (error: unknown): Reached => ({
    kind: 'lost',
    reason: reading.isOnlineOnly ? 'cloud' : lostFor((error as NodeJS.ErrnoException).code),
  })
  try {
    if (!(await stat(folder)).isDirectory()) return { kind: 'lost', reason: lostFor('ENOTDIR') }
  } catch (error) {
    return lost(error)
  }
  try {
    reading.isOnlineOnly = keptByNameOnly(await stat(file))
    await readFile(file)
    return { kind: 'ready' }
  } catch (error) {
    // The folder is empty, so nothing could be overwritten.
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? { kind: 'ready' } : lost(error)
  }
}
