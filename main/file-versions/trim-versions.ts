import { stat } from 'node:fs/promises'
import path from 'node:path'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import { rmdirSync, rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { freeBytes, isSpareRoom, nextRoomLookMs } from '../base/disks/free-bytes.ts'
import { readdir } from '../base/files/own-data.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { KEPT_FOR_A_DAY, MAX_COPIED_BYTES } from './keep-version.ts'

/** The most space that a chat's copies may take on one computer. */
const MOST_KEPT_BYTES = 500 * 1024 * 1024
/** Until they are this old, they may take more, as large files do, but no more than what is still free on the disk. */
const KEPT_IF_ROOM_MS = 7 * 24 * 60 * 60_000
const DAY_MS = 24 * 60 * 60_000
/** Whoever has just read a reply can undo it, even if that nearly fills the disk. */
const KEPT_SURELY_MS = 60 * 60_000

export const [VERSIONS_FOLDER] = VERSIONS_FOLDERS

export const versionsFoldersIn = (workFolder: string): string[] => VERSIONS_FOLDERS.map((name) => path.join(workFolder, name))

/** Removes the oldest copies until the rest fits. Records may still name removed copies, so their readers check whether a copy exists. */
export async function trimVersions(folders: readonly string[], most = MOST_KEPT_BYTES): Promise<void> {
  await trim(await copiesIn(folders), most)
}

/** Returns the copies that are left. */
async function trim(found: readonly Copy[], most: number): Promise<Copy[]> {
  const { late = [], others = [] } = Object.groupBy(found, ({ file, keptAt }) =>
    path.basename(path.dirname(file)) === KEPT_FOR_A_DAY && Date.now() - keptAt > DAY_MS ? 'late' : 'others',
  )
  for (const { file, folder } of late) await removeCopy(path.dirname(folder), file)
  const copies = others.toSorted((one, other) => one.keptAt - other.keptAt)
  let total = copies.reduce((sum, { size }) => sum + size, 0)
  for (const [at, { file, folder, keptAt, size }] of copies.entries()) {
    const age = Date.now() - keptAt
    const isRoom = age < KEPT_IF_ROOM_MS && total <= (freeBytes(folder) ?? 0)
    if (total <= most || isRoom || age < KEPT_SURELY_MS) return copies.slice(at)
    await removeCopy(path.dirname(folder), file)
    total -= size
  }
  return []
}

/** Does this for all chats, also those that rest. */
export async function trimAllVersions(): Promise<void> {
  const { workFoldersDir } = getWorkspaceConfig()
  const large: Copy[] = []
  // The folder doesn't exist before the first chat.
  for (const name of await readdir(workFoldersDir).catch(() => [])) {
    const left = await trim(await copiesIn(versionsFoldersIn(path.join(workFoldersDir, name))), MOST_KEPT_BYTES)
    large.push(...left.filter(({ size }) => size > MAX_COPIED_BYTES))
  }
  // Those of one chat may leave enough room on the disk, and those of all chats together fill it.
  await trim(large, MOST_KEPT_BYTES)
}

/** Smaller copies give nobody room. */
const GIVES_ROOM_BYTES = 1024 * 1024
/** What the copies take that are only kept in case, since no command named their files. Unknown until somebody has looked. */
let spare: { folder: string; bytes: number } | undefined

/** The copies that are only kept in case, of all chats, the oldest first. */
async function spareCopies(workFoldersDir: string): Promise<Copy[]> {
  const names = await readdir(workFoldersDir).catch(() => [])
  const copies = await copiesIn(
    names.flatMap((name) => versionsFoldersIn(path.join(workFoldersDir, name))),
    [KEPT_FOR_A_DAY],
  )
  const large = copies.filter(({ size }) => size >= GIVES_ROOM_BYTES).toSorted((one, other) => one.keptAt - other.keptAt)
  spare = { folder: workFoldersDir, bytes: large.reduce((sum, { size }) => sum + size, 0) }
  return large
}

/** Takes room for one more of them. Returns false if others need it. */
export const takeSpareRoom = (bytes: number): Promise<boolean> =>
  inTurn(SPARE, async () => {
    const { workFoldersDir } = getWorkspaceConfig()
    if (spare?.folder !== workFoldersDir) await spareCopies(workFoldersDir)
    if (!spare || !isSpareRoom(freeBytes(workFoldersDir), bytes, spare.bytes)) return false
    spare.bytes += bytes
    roomTaken()
    return true
  })

/** Lets go of them if others need the room. */
export const leaveRoom = (freeOf = freeBytes): Promise<void> =>
  inTurn(SPARE, async () => {
    const { workFoldersDir } = getWorkspaceConfig()
    const isRoom = () => spare?.bytes === 0 || isSpareRoom(freeOf(workFoldersDir), 0, spare?.bytes)
    if (isRoom()) return
    for (const { file, folder, size } of await spareCopies(workFoldersDir)) {
      if (isRoom()) return
      await removeCopy(path.dirname(folder), file)
      if (spare) spare.bytes -= size
    }
  })
const SPARE = 'spare copies'

let roomTaken = () => {}

/** Lets go of them as soon as others need the room, until the returned function is called. Rests while there are none. */
export function keepLeavingRoom(onError: (error: unknown) => void): () => void {
  spare = undefined
  let next: NodeJS.Timeout | undefined
  const lookLater = () => {
    clearTimeout(next)
    if (spare?.bytes === 0) return
    next = setTimeout(look, nextRoomLookMs(freeBytes(getWorkspaceConfig().workFoldersDir), spare?.bytes)).unref()
  }
  const look = () => {
    void leaveRoom().catch(onError)
    lookLater()
  }
  roomTaken = lookLater
  look()
  return () => {
    clearTimeout(next)
    if (roomTaken === lookLater) roomTaken = () => {}
  }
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

const copiesIn = async (folders: readonly string[], only?: readonly string[]): Promise<Copy[]> =>
  (await Promise.all(folders.map((folder) => filesIn(folder, only)))).flat()

async function filesIn(folder: string, only?: readonly string[]): Promise<Copy[]> {
  // Most chats have changed no files, and an agent may have put anything there.
  const entriesOf = (at: string) => readdir(at, { withFileTypes: true }).catch(() => [])
  const names = only ?? (await entriesOf(folder)).filter((entry) => entry.isDirectory()).map(({ name }) => name)
  const own = names.map((name) => path.join(folder, name))
  const entries = await Promise.all(
    own.map(async (at) => (await entriesOf(at)).map((entry) => ({ entry, file: path.join(at, entry.name) }))),
  )
  const files = entries.flat().flatMap(({ entry, file }) => (entry.isFile() ? [file] : []))
  const found = await Promise.all(
    files.map((file) =>
      stat(file).then(
        // A large copy has the time of its file.
        ({ ctimeMs, mtimeMs, size }) => [{ file, folder, keptAt: size > MAX_COPIED_BYTES ? ctimeMs : mtimeMs, size }],
        () => [],
      ),
    ),
  )
  return found.flat()
}
