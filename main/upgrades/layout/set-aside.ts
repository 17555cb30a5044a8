import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists } from '../entries.ts'

// Where the layout upgrades put things that are no longer used, with one folder for each kind.

const aside =
  (name: string) =>
  (rootDir: string, of = '') =>
    path.join(workspaceLayout(rootDir).setAsideDir, name, of)

/** The database and settings of version 1's tasks from which chats were made. */
export const legacyTaskRecordsDir = aside('task-records')
/** Empty databases that had the name which a database with a conversation needed. */
export const emptyStoresDir = aside('empty-databases')
/** A task's old settings files, after their values were moved to its current settings. */
export const taskSettingsDir = aside('task-settings')
/** Tasks without any messages. */
export const emptyTasksDir = aside('empty-tasks')
/** The records of tasks that a beta's chat ran. */
export const chatTasksDir = aside('chat-tasks')

/** Returns the path with this name, or the first free one with a number, such as `trip-2`. */
export function freePlace(folder: string, name: string): string {
  let place = path.join(folder, name)
  for (let number = 2; entryExists(place); number++) place = path.join(folder, `${name}-${number}`)
  return place
}
