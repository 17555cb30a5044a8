import type { Logger } from '@tesselwick/shared/logger.ts'
import type { SweptLayout } from './sweep.ts'

/** Logs what was upgraded in a workspace's layout, and what is left for the next launch. */
export function logSweptLayout(swept: SweptLayout, tookMs: number, log: Pick<Logger, 'info' | 'warn'>): void {
  const { appFolders, chatRecords, conflictedTaskIds, legacyTasks, movedTaskCount, removedBrowserProfileCloneCount } = swept
  const { adoptedCount, done, emptyCount, leftOver, projectCount, unreadable } = legacyTasks
  log.info(`Workspace layout migration: ${Math.round(tookMs)}ms`)
  for (const line of appFolders.done) log.info(`App folders: ${line}`)
  if (appFolders.failed)
    log.warn(`Left ${appFolders.failed} app folder ${appFolders.failed === 1 ? 'entry' : 'entries'} to move on the next boot`)
  if (movedTaskCount) log.info(`Migrated ${movedTaskCount} task(s) to tasks/`)
  if (adoptedCount)
    log.info(
      `Made ${adoptedCount} earlier task(s) into chats, set aside ${emptyCount} empty one(s), and wrote ${projectCount} project(s) from 1.x projects`,
    )
  for (const line of done) log.info(`Earlier tasks: ${line}`)
  if (leftOver) log.warn(`Left ${leftOver} earlier task(s) or project(s) to move on the next boot`)
  for (const folder of unreadable) log.warn(`Left the earlier task in ${folder} where it is: its database could not be read`)
  for (const line of chatRecords.done) log.info(`Chat folders: ${line}`)
  if (chatRecords.failed)
    log.warn(`Left ${chatRecords.failed} chat folder ${chatRecords.failed === 1 ? 'entry' : 'entries'} to move on the next boot`)
  if (removedBrowserProfileCloneCount) log.info(`Deleted ${removedBrowserProfileCloneCount} leftover browser profile clone(s)`)
  if (conflictedTaskIds.length)
    log.warn('Workspace layout migration left legacy task copies in projects/ (id already exists under tasks/)', conflictedTaskIds)
}
