import { setTimeout as sleep } from 'node:timers/promises'
import { diffFolder, type FolderPatch, type FolderTopEvent, type ListedFolder } from '../../../src/shared/computer-folder-patch.ts'
import { noteShown } from '../../permissions/places/persons-place.ts'
import { folderStat, watchFolder, type FolderChange } from './folder-watch.ts'
import { followedPath, readComputerFolder, type FolderAsk, type FolderRead } from './read-folder.ts'
import { reread } from './reread.ts'
import type { FolderServices } from './services.ts'

/** The shortest time between two updates. A folder that takes longer to read pauses for as long as that took. */
const REST_MS = 400
/** Programs replace a folder with a new one, and for a moment there is none. */
const REPLACED_MS = 500

/**
 * Sends a folder and then its changes, until the signal aborts. For a very large folder, its top comes first. Throws once the folder is
 * gone.
 */
export async function* followComputerFolder(
  ask: FolderAsk,
  services: FolderServices,
  signal: AbortSignal,
): AsyncGenerator<FolderPatch | FolderTopEvent, void, void> {
  const path = await followedPath(ask.path, services)
  // The disk must answer before the folder can be watched. If it refuses, the reading below says why.
  await folderStat(path, services).catch(() => undefined)
  if (signal.aborted) return
  const watch = watchFolder(path, services)
  signal.addEventListener('abort', watch.end, { once: true })
  try {
    const top = Promise.withResolvers<ListedFolder | undefined>()
    const reading = readComputerFolder({ ...ask, onTop: top.resolve }, services)
    const noTop = () => top.resolve(undefined)
    reading.then(noTop, noTop)
    const folder = await top.promise
    if (folder) yield { kind: 'top', folder }
    let read = await reading
    // Not for later changes: a program may just have put a link in the folder's place.
    if (read.real !== undefined) noteShown(path, read.real)
    watch.readAs(read.found)
    yield { kind: 'snapshot', folder: read.folder }
    for (let change = await watch.next(); change; change = await watch.next()) {
      const began = performance.now()
      const next = await readAgain(read, change, () => readComputerFolder(ask, services), services)
      watch.readAs(next.found)
      const patch = diffFolder(read.folder, next.folder)
      read = next
      if (signal.aborted) return
      if (patch) yield patch
      await pause(Math.max(REST_MS, performance.now() - began), signal)
    }
  } finally {
    signal.removeEventListener('abort', watch.end)
    watch.end()
  }
}

async function readAgain(read: FolderRead, change: FolderChange, readWhole: () => Promise<FolderRead>, services: FolderServices) {
  try {
    return change === 'all' ? await readWhole() : await reread(read, change, readWhole, services)
  } catch {
    await sleep(REPLACED_MS)
    return readWhole()
  }
}

const pause = (ms: number, signal: AbortSignal) =>
  sleep(ms, undefined, { signal }).catch(() => {
    // Nobody waits any more.
  })
