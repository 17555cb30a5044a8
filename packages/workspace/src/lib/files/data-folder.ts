import { mkdirSync, statSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { PRIVATE_FOLDER_NAME } from './workspace-layout.ts'

/**
 * Makes a folder in a workspace's data folder, and those above it, but never the data folder itself. That one goes with its disk:
 * another in its place would take what the person writes from then on, and hide it once the disk is back.
 */
export async function makeFolderInData(folder: string): Promise<void> {
  const data = dataFolderOf(folder)
  if (data) await stat(data).catch(tellWhatIsGone)
  await mkdir(folder, { recursive: true })
}

export function makeFolderInDataSync(folder: string): void {
  const data = dataFolderOf(folder)
  if (data && !statSync(data, { throwIfNoEntry: false })) tellWhatIsGone()
  mkdirSync(folder, { recursive: true })
}

function dataFolderOf(folder: string): string | undefined {
  const name = `${path.sep}${PRIVATE_FOLDER_NAME}`
  const start = folder.lastIndexOf(`${name}${path.sep}`)
  return start < 0 ? undefined : folder.slice(0, start + name.length)
}

/** Windows have a sentence for this code. */
function tellWhatIsGone(cause?: unknown): never {
  throw new Error('ENODEV: the folder of the workspace is not there', { cause })
}
