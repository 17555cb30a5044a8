import { readFile, rm } from 'node:fs/promises'
import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../../database/workspace-db.ts'
import { replaceOwnFile } from '../../files/replace-file.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { catchUpActivity, forgetting, openStore, report } from './activity-index.ts'
import { activityLine, rowOf, type ActivityRow } from './activity-row.ts'
import { activityFilesOf, changingFiles, REWRITING, unfinishedFilesOf, type MonthFile } from './month-files.ts'
import { keptError } from './record-activity.ts'

/**
 * `isWhole` is false if a month's file couldn't be read or rewritten. Its requests then stay, both now and the next time the index is
 * updated.
 */
type Removal = { removed: number; isWhole: boolean }

/**
 * Removes the requests that this computer made at or after `since`, or all of them. Other computers' requests can only be removed there.
 */
export const clearOwnActivity = (since = 0): Promise<Removal> =>
  changingFiles(async () => {
    const files = (await ownFiles()).filter(({ end }) => end > since)
    const removal = await forget(files, (row) => row === undefined || row.startedAt >= since)
    const { deviceId, rootDir } = getWorkspaceConfig()
    await Promise.all((await unfinishedFilesOf(rootDir, deviceId)).map((file) => rm(file, { force: true })))
    return withLost(removal, 'started_at >= ?', [since])
  })

/** Removes these requests if this computer made them. */
export async function removeOwnActivity(ids: readonly string[]): Promise<Removal> {
  if (!ids.length) return { isWhole: true, removed: 0 }
  const named = new Set(ids)
  return changingFiles(async () => {
    const removal = await forget(await ownFiles(), (row) => row !== undefined && named.has(row.id))
    return withLost(removal, 'id = ?', ids)
  })
}

/** Redacts the errors of this computer's requests again, because earlier builds recognized fewer kinds of secrets. */
export async function redactOwnErrorsAgain(pause: () => Promise<void> | undefined): Promise<void> {
  const database = openStore()
  for (const { device, file } of await ownFiles()) {
    const anew = new Map<string, ActivityRow>()
    for (const line of (await readFile(file, 'utf8')).split('\n')) {
      await pause()
      const row = line.includes('"error":') ? rowOf(line, device) : undefined
      const error = row?.error && keptError(row.error)
      if (row && error && error !== row.error) anew.set(line, { ...row, error })
    }
    if (!anew.size) continue
    await changingFiles(async () => {
      const lines = (await readFile(file, 'utf8')).split('\n')
      const changed = lines.map((line) => {
        const row = anew.get(line)
        return row ? activityLine(row) : line
      })
      await replaceOwnFile(file, changed.join('\n'), { temporary: `${file}${REWRITING}` })
    })
    if (database) leaveIndex(database, file, Array.from(anew.values()))
  }
  if (database) writeBack(database)
}

/** Also removes requests that are still in the index but no longer in any file. */
function withLost({ isWhole, removed }: Removal, which: string, each: readonly (number | string)[]): Removal {
  const database = isWhole ? openStore() : undefined
  if (!database) return { isWhole, removed }
  const { deviceId } = getWorkspaceConfig()
  let lost = 0
  erase(database, () => {
    const remove = database.prepare(`DELETE FROM activity WHERE device = ? AND ${which}`)
    for (const value of each) lost += Number(remove.run(deviceId, value).changes)
  })
  writeBack(database)
  return { isWhole, removed: removed + lost }
}

/** Removed rows remain in SQLite's write-ahead log until it is written back. */
const writeBack = (database: DatabaseSync): void => database.exec('PRAGMA wal_checkpoint(TRUNCATE)')

/** Overwrites deleted rows on disk. Without this setting, SQLite only marks their space as free. */
function erase(database: DatabaseSync, remove: () => void): void {
  forgetting.times++
  database.exec('PRAGMA secure_delete = ON')
  try {
    inTransaction(database, remove)
  } finally {
    database.exec('PRAGMA secure_delete = OFF')
  }
}

/** How many requests `clearOwnActivity` would remove for the same `since`. */
export async function countOwnActivity(since = 0): Promise<number> {
  const database = openStore()
  if (!database) return 0
  const { deviceId } = getWorkspaceConfig()
  await catchUpActivity(
    database,
    (await ownFiles()).filter(({ end }) => end > since),
  )
  const counted = database.prepare('SELECT count(*) AS count FROM activity WHERE device = ? AND started_at >= ?').get(deviceId, since)
  return Number(counted?.count)
}

const ownFiles = () => {
  const { deviceId, rootDir } = getWorkspaceConfig()
  return activityFilesOf(rootDir, deviceId)
}

/** Removes requests from the index only once they are gone from their file. Otherwise the next update would bring them back. */
async function forget(files: readonly MonthFile[], isGoing: (row: ActivityRow | undefined) => boolean): Promise<Removal> {
  const database = openStore()
  const removal = { isWhole: true, removed: 0 }
  for (const month of files) {
    try {
      const gone = await rewriteWithout(month, isGoing)
      if (gone && database) removal.removed += leaveIndex(database, month.file, gone)
    } catch (error) {
      removal.isWhole = false
      report(error)
    }
  }
  return removal
}

/** Returns the removed requests, or undefined if the file stays as it is. */
async function rewriteWithout(
  { device, file }: MonthFile,
  isGoing: (row: ActivityRow | undefined) => boolean,
): Promise<ActivityRow[] | undefined> {
  const lines = (await readFile(file, 'utf8'))
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map((line) => ({ line, row: rowOf(line, device) }))
  const kept = lines.filter(({ row }) => !isGoing(row))
  if (kept.length === lines.length) return undefined
  if (kept.length) await replaceOwnFile(file, kept.map(({ line }) => `${line}\n`).join(''), { temporary: `${file}${REWRITING}` })
  else await rm(file, { force: true })
  return lines.flatMap(({ row }) => (row && isGoing(row) ? [row] : []))
}

function leaveIndex(database: DatabaseSync, file: string, rows: readonly ActivityRow[]): number {
  let removed = 0
  erase(database, () => {
    const remove = database.prepare('DELETE FROM activity WHERE id = ?')
    for (const { id } of rows) removed += Number(remove.run(id).changes)
    database.prepare('DELETE FROM activity_files WHERE path = ?').run(file)
  })
  return removed
}
