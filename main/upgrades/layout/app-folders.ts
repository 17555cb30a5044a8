/*
 * Picks the old folders at the top of the workspace, notes their moves, and then moves each whole
 * or entry by entry, before the stored paths are rewritten. What could not be moved is listed in
 * the report's left, while done holds the lines for the log.
 */
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, isDirectorySync, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { MOVED_ENTRY_NAMES } from '../old-names.ts'
import { emptyReport, whyTaken, type UpgradeReport } from '../report.ts'
import { attempt, entriesToMove, type Mover } from './moving.ts'

/** Moves the app's folders from the top of the workspace into its data folder. */
export function moveAppFoldersIntoDataDir(
  { noteMoves, old, rewriteStoredPaths, rootDir }: Pick<UpgradeFacts, 'noteMoves' | 'old' | 'rewriteStoredPaths' | 'rootDir'>,
  mover: Mover,
): UpgradeReport {
  const report = emptyReport()
  const { dataDir } = workspaceLayout(rootDir)
  // Compare with the listing, because a disk that ignores case would mistake the person's "Projects" for one of these.
  const there = new Set(readEntries(rootDir))
  // A file with such a name goes to done and not to left, so it doesn't count as unfinished work.
  const waiting = MOVED_ENTRY_NAMES.filter((name) => there.has(name) && old.includes(path.join(rootDir, name))).flatMap((name) => {
    const from = path.join(rootDir, name)
    if (isDirectorySync(from)) return [{ from, name, to: path.join(dataDir, name) }]
    report.done.push(`left ${from}: it is not a folder`)
    return []
  })
  if (!waiting.length) return report
  noteMoves(waiting)
  for (const { from, name, to } of waiting) {
    // Only at the first look is everything inside old too. Later, a folder moved whole could bring
    // along entries that were added since.
    if (old.isFirstLook && !entryExists(to)) {
      attempt(report, from, () => {
        mover.move(from, to)
        report.done.push(`moved ${name}/ into ${dataDir}`)
      })
    } else if (entryExists(to) && !isDirectorySync(to)) {
      report.left.push({ where: from, reason: whyTaken(to) })
    } else {
      let count = 0
      for (const entry of entriesToMove(from)) {
        const source = path.join(from, entry)
        if (!old.includes(source)) continue
        attempt(report, source, () => {
          // Only entries that the mover reports as merged are counted.
          if (mover.merge(source, path.join(to, entry), report)) count++
        })
      }
      // The folder stays if entries were left in it, and the next launch can go on from there.
      removeEmptyFolder(from)
      report.done.push(`moved ${count} ${count === 1 ? 'entry' : 'entries'} of ${name}/ into ${to}`)
    }
  }
  report.done.push(...rewriteStoredPaths(waiting))
  return report
}
