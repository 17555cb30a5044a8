import { mkdirSync, statSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { diskRefusalOf } from './disk-refusal.ts'
import { withCode } from './own-file.ts'
import { withReserve, withReserveSync } from './reserve.ts'
import { PRIVATE_FOLDER_NAME } from './workspace-layout.ts'

/**
 * Creates a folder in a workspace's data folder, including missing parents, but never the data folder itself. If that is missing, its disk
 * is disconnected: a new one in its place would receive everything that the person writes, and be hidden when the disk returns.
 */
export async function makeFolderInData(folder: string): Promise<void> {
  const data = dataFolderOf(folder)
  if (data) await stat(data).catch(tellWhatIsGone)
  await withReserve(folder, () => mkdir(folder, { recursive: true }))
}

export function makeFolderInDataSync(folder: string): void {
  const data = dataFolderOf(folder)
  if (data && !statSync(data, { throwIfNoEntry: false })) tellWhatIsGone()
  withReserveSync(folder, () => mkdirSync(folder, { recursive: true }))
}

/** The data folder of the workspace in which a path lies. */
export function dataFolderOf(folder: string): string | undefined {
  const name = `${path.sep}${PRIVATE_FOLDER_NAME}`
  const start = folder.lastIndexOf(`${name}${path.sep}`)
  return start < 0 ? undefined : folder.slice(0, start + name.length)
}

/** The app's windows explain this error code to the person. */
function tellWhatIsGone(cause?: unknown): never {
  // A disk that fails is there, and says so itself.
  if (cause && diskRefusalOf(cause) !== 'away') throw cause
  throw Object.assign(withCode('ENODEV', 'the folder of the workspace is not there'), { cause })
}
