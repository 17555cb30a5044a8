import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import { rmdirSync, rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { freeBytes, isShort } from '../base/disks/free-bytes.ts'
import { readdir } from '../base/files/own-data.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { trimChanges } from '../shell/changes/forget-originals.ts'
import { copiesForOthers } from './for-others.ts'
import { MAX_COPIED_BYTES } from './keep-version.ts'

/** The most space that a chat's copies may take on one computer. */
const MOST_KEPT_BYTES = 500 * 1024 * 1024
/**
 * How long a reply can be undone: originals stay for 14 days. Until then, a chat's copies may also take more room, as large files do, unless the
 * disk is short of it.
 */
const UNDOABLE_FOR_MS = 14 * 24 * 60 * 60_000
/** Whoever has just read a reply can undo it, even if that nearly fills the disk. */
const KEPT_SURELY_MS = 60 * 60_000

export const [VERSIONS_FOLDER] = VERSIONS_FOLDERS

export const versionsFoldersIn = (workFolder: string): string[] => VERSIONS_FOLDERS.map((name) => path.join(workFolder, name))

/** Removes the oldest copies until the rest fits. Records may still name removed copies, so their readers check whether a copy exists. */
export async function trimVersions(folders: readonly string[], most = MOST_KEPT_BYTES): Promise<void> {
  const copies = (await copiesIn(folders)).toSorted((one, other) => one.keptAt - other.keptAt)
  let total = copies.reduce((sum, { size }) => sum + size, 0)
  for (const { file, folder, keptAt, size } of copies) {
    const age = Date.now() - keptAt
    const isRoom = age < UNDOABLE_FOR_MS && !isShort(freeBytes(folder))
    if (total <= most || isRoom || age < KEPT_SURELY_MS) return
    await removeCopy(path.dirname(folder), file)
    total -= size
  }
}

/** Does this for all chats, also those that rest, and lets go of what only Undo could need. */
export async function trimAllVersions(): Promise<void> {
  const { workFoldersDir } = getWorkspaceConfig()
  // Nobody undoes a reply that old.
  await trimChanges(UNDOABLE_FOR_MS)
  // The folder doesn't exist before the first chat.
  for (const name of await readdir(workFoldersDir).catch(() => [])) {
    await trimVersions(versionsFoldersIn(path.join(workFoldersDir, name)))
  }
  await trimVersions([copiesForOthers()], 0)
}

/** Removes a copy from a chat's work folder. The agent writes there too, so a link that it placed is not followed. */
export async function removeCopy(work: string, file: string): Promise<void> {
  const own = path.dirname(file)
  try {
    using held = holdWithin(work, own)
    rmSync(held.at(path.basename(file)), { force: true })
    using around = holdWithin(work, path.dirname(own))
    rmdirSync(around.at(path.basename(own)))
  } catch {
    // The folder is already gone, or holds other copies.
  }
}

type Copy = { file: string; folder: string; keptAt: number; size: number }

const copiesIn = async (folders: readonly string[]): Promise<Copy[]> => (await Promise.all(folders.map(filesIn))).flat()

async function filesIn(folder: string): Promise<Copy[]> {
  // Most chats have changed no files, and an agent may have put anything there.
  const entriesOf = (at: string) => readdir(at, { withFileTypes: true }).catch(() => [])
  const own = (await entriesOf(folder)).filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name))
  const files = await fewAtOnce(own, 1, async (at) =>
    (await entriesOf(at)).flatMap((entry) => (entry.isFile() ? [path.join(at, entry.name)] : [])),
  )
  const found = await fewAtOnce(files.flat(), LOOKED_AT_ONCE, (file) =>
    stat(file).then(
      // A large copy has the time of its file.
      ({ ctimeMs, mtimeMs, size }) => [{ file, folder, keptAt: size > MAX_COPIED_BYTES ? ctimeMs : mtimeMs, size }],
      () => [],
    ),
  )
  return found.flat()
}
const LOOKED_AT_ONCE = 50
