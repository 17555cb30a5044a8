import { lstatSync } from 'node:fs'
import path from 'node:path'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { EarlierChats } from './earlier-chats.ts'
import { readDirs, readFiles } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { legacyProjectsDir } from './layout/projects-of-1x.ts'
import { hasCurrentLayout, type Marks } from './layout/sweep.ts'
import { CHATS_AT_ONCE } from './chat-records/convert-workspace-chats.ts'
import { readLeftBehind } from './left-behind.ts'
import { DB_FILE_SUFFIXES, PROJECTS_DIR_NAME, TASKS_DIR_NAME } from './old-names.ts'
import { pause } from './pause.ts'

export type RoomNeeded = { folder: string; bytes: number }

/**
 * Returns how much room it takes to convert the chats of earlier versions, for each folder that receives some of it. Each chat's records
 * take about as much as its database, which is kept.
 */
export async function roomNeeded(
  { machineDir, rootDir }: Pick<UpgradeFacts, 'machineDir' | 'rootDir'>,
  earlier: EarlierChats,
  marks: Marks | undefined,
): Promise<RoomNeeded[]> {
  const isOldLayout = marks !== undefined && !hasCurrentLayout(marks)
  const { chatsDir } = workspaceLayout(rootDir)
  const below = (folder: string) => readDirs(folder).map((name) => path.join(folder, name))
  // While the layout is old, chats still arrive in their folder, so it's too early for that list.
  const folders = isOldLayout ? below(chatsDir) : (await earlier()).map((name) => path.join(chatsDir, name))
  const damaged = new Set(readLeftBehind(machineDir).left.flatMap(({ stamp, where }) => (stamp === undefined ? [] : [where])))
  const chats = await sizesOf(folders.filter((folder) => !damaged.has(folder)))
  const older = [...[TASKS_DIR_NAME, PROJECTS_DIR_NAME, 'chats'].map((name) => path.join(rootDir, name)), legacyProjectsDir(rootDir)]
  const leftTasks = marks?.leftTasks?.filter(({ stamp }) => stamp === undefined) ?? []
  // Tasks first become chats with a database of their own.
  const tasks = await sizesOf(isOldLayout ? older.flatMap(below) : leftTasks.map(({ at }) => path.join(rootDir, at)))
  const all = [...chats, ...tasks]
  const total = sum(all)
  if (!total) return []
  // Each conversion works on a copy of the database, and writes its records beside it.
  const working = 2 * sum(all.toSorted((one, other) => other - one).slice(0, CHATS_AT_ONCE))
  return [
    { folder: rootDir, bytes: total + sum(tasks) + working },
    { folder: machineDir, bytes: total },
  ]
}

const sum = (sizes: readonly number[]) => sizes.reduce((all, size) => all + size, 0)

/** The sizes of the databases in folders of chats or tasks. */
async function sizesOf(folders: readonly string[]): Promise<number[]> {
  const sizes: number[] = []
  for (const folder of folders) {
    await pause()
    const files = [folder, path.join(folder, PRIVATE_FOLDER_NAME)].flatMap((at) =>
      readFiles(at)
        .filter((name) => DB_FILE_SUFFIXES.some((suffix) => name.endsWith(`.db${suffix}`)))
        .map((name) => path.join(at, name)),
    )
    sizes.push(sum(files.map((file) => lstatSync(file, { throwIfNoEntry: false })?.size ?? 0)))
  }
  return sizes
}
