import { readFileSync, rmSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../../database/workspace-db.ts'
import { replaceFileSync } from '../../files/replace-file.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { openStore, report } from './activity-index.ts'
import { rowOf, type ActivityRow } from './activity-row.ts'
import { activityFilesOf, type MonthFile } from './month-files.ts'

/** `isWhole` is false when a month could not be read or rewritten: its requests stay, here and at the next look. */
type Removal = { removed: number; isWhole: boolean }

/** Removes what this computer asked at or after `since`, or all of it. Other computers' requests are theirs alone to remove. */
export async function clearOwnActivity(since = -Infinity): Promise<Removal> {
  const files = (await ownFiles()).filter(({ end }) => end > since)
  const { isWhole, removed } = await forget(files, (row) => row === undefined || row.startedAt >= since)
  const database = isWhole ? openStore() : undefined
  // What is left in the index has lost its file some other way.
  const rest = database
    ?.prepare('DELETE FROM activity WHERE device = ? AND started_at >= ?')
    .run(getWorkspaceConfig().deviceId, Math.max(since, 0))
  return { isWhole, removed: removed + Number(rest?.changes ?? 0) }
}

/** Removes the named requests of this computer. */
export async function removeOwnActivity(ids: readonly string[]): Promise<Removal> {
  if (!ids.length) return { isWhole: true, removed: 0 }
  const named = new Set(ids)
  return forget(await ownFiles(), (row) => row !== undefined && named.has(row.id))
}

const ownFiles = () => {
  const { deviceId, rootDir } = getWorkspaceConfig()
  return activityFilesOf(rootDir, deviceId)
}

/** Only what left its file leaves the index, or the next look would bring it back. */
async function forget(files: readonly MonthFile[], isGoing: (row: ActivityRow | undefined) => boolean): Promise<Removal> {
  const database = openStore()
  const removal = { isWhole: true, removed: 0 }
  for (const month of files) {
    try {
      // Once off the main thread, for a file that a cloud service must fetch first. Then at once: nobody may write in between.
      await readFile(month.file)
      const gone = rewriteWithout(month, isGoing)
      if (gone && database) removal.removed += leaveIndex(database, month.file, gone)
    } catch (error) {
      removal.isWhole = false
      report(error)
    }
    await rm(`${month.file}${REWRITING}`, { force: true })
  }
  return removal
}

const REWRITING = '.clearing'

/** Answers the requests that left the file, or nothing when it stays as it is. */
function rewriteWithout({ device, file }: MonthFile, isGoing: (row: ActivityRow | undefined) => boolean): ActivityRow[] | undefined {
  const lines = readFileSync(file, 'utf8')
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map((line) => ({ line, row: rowOf(line, device) }))
  const kept = lines.filter(({ row }) => !isGoing(row))
  if (kept.length === lines.length) return undefined
  if (kept.length) replaceFileSync(file, kept.map(({ line }) => `${line}\n`).join(''), { temporary: `${file}${REWRITING}` })
  else rmSync(file, { force: true })
  return lines.flatMap(({ row }) => (row && isGoing(row) ? [row] : []))
}

function leaveIndex(database: DatabaseSync, file: string, rows: readonly ActivityRow[]): number {
  let removed = 0
  inTransaction(database, () => {
    const remove = database.prepare('DELETE FROM activity WHERE id = ?')
    for (const { id } of rows) removed += Number(remove.run(id).changes)
    database.prepare('DELETE FROM activity_files WHERE path = ?').run(file)
  })
  return removed
}
