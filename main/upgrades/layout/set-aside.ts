import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists } from '../entries.ts'

// What the layout upgrades put out of the way, each kind in a folder of its own.

const aside =
  (name: string) =>
  (rootDir: string, of = '') =>
    path.join(workspaceLayout(rootDir).setAsideDir, name, of)

/** What a chat was made from, while it was a task of 1.x: its database and its settings. */
export const legacyTaskRecordsDir = aside('task-records')
/** Databases without a conversation, which held the name of one that has one. */
export const emptyStoresDir = aside('empty-databases')
/** Settings files of a task, once what they say is in its own. */
export const taskSettingsDir = aside('task-settings')
/** Tasks in which nobody said anything. */
export const emptyTasksDir = aside('empty-tasks')
/** The records of the tasks that a beta's chat ran. */
export const chatTasksDir = aside('chat-tasks')

/** The place of that name, or the first numbered one that nothing holds: `trip-2`. */
export function freePlace(folder: string, name: string): string {
  let place = path.join(folder, name)
  for (let number = 2; entryExists(place); number++) place = path.join(folder, `${name}-${number}`)
  return place
}
