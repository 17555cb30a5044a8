/*
 * Writes the result of a layout sweep to the log: the rounded duration first, then the reports on
 * app folders, earlier tasks and chat folders, with counts in between that are skipped when they
 * are zero.
 */
import { tellReport, type Telling } from '../tell-report.ts'
import type { SweptLayout } from './sweep.ts'

/** Tells what was upgraded in a workspace's layout, and what was left. */
export function tellSweptLayout(telling: Telling, swept: SweptLayout, tookMs: number): void {
  const { appFolders, chatRecords, conflictedTaskIds, legacyTasks, movedTaskCount, removedBrowserProfileCloneCount } = swept
  const { adoptedCount, emptyCount, projectCount } = legacyTasks
  const { log } = telling
  log.info(`Workspace layout migration: ${Math.round(tookMs)}ms`)
  tellReport(telling, 'App folders', appFolders)
  if (movedTaskCount) log.info(`Migrated ${movedTaskCount} task(s) to tasks/`)
  // Depends on `adoptedCount` alone. With 0 adopted, 2 empty and 1 project, this line stays out.
  if (adoptedCount)
    log.info(
      `Made ${adoptedCount} earlier task(s) into chats, set aside ${emptyCount} empty one(s), and wrote ${projectCount} project(s) from 1.x projects`,
    )
  tellReport(telling, 'Earlier tasks', legacyTasks)
  tellReport(telling, 'Chat folders', chatRecords)
  if (removedBrowserProfileCloneCount) log.info(`Deleted ${removedBrowserProfileCloneCount} leftover browser profile clone(s)`)
  if (conflictedTaskIds.length)
    log.warn('Workspace layout migration left legacy task copies in projects/ (id already exists under tasks/)', conflictedTaskIds)
}
