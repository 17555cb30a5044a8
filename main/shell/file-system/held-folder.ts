import { constants, existsSync } from 'node:fs'
import { lstat, open, readlink, realpath, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { fileError } from './file-error.ts'

/**
 * A folder that stays the same one while it is worked in: between the moment in which a path is judged and the
 * moment in which it is used, a program of the agent may swap a folder on it for a link.
 */
export type HeldFolder = {
  /** Where the folder really is. */
  real: string
  /** The path by which an entry of this very folder is opened. */
  at: (name: string) => string
  /** Fails when the folder is no longer where it was judged to be. */
  confirm: () => Promise<void>
  release: () => Promise<void>
}

/** A place in a held folder, not followed if it is a link. */
export type Place = { folder: HeldFolder; name: string; real: string; at: string }

/** Linux gives each open folder a path of its own, which no swap of names changes. */
const OPEN_FOLDERS = '/proc/self/fd'
const hasOpenFolders = process.platform === 'linux' && existsSync(OPEN_FOLDERS)
/** Opens a folder only to go through it, which needs no leave to list it. Node has no name for the flag. */
const O_PATH = 0o10000000
const FOLDER_FLAGS = O_PATH | constants.O_DIRECTORY | NO_FOLLOW

const MAX_LINKS = 40

export async function holdFolder(folder: string): Promise<HeldFolder> {
  const found = await realpath(folder)
  if (hasOpenFolders) return holdOpen(await open(found, FOLDER_FLAGS))
  return {
    real: found,
    at: (name) => path.join(found, name),
    confirm: async () => {
      if ((await realpath(found)) !== found) throw fileError('EACCES', 'open', folder)
    },
    release: async () => {},
  }
}

async function holdOpen(handle: FileHandle): Promise<HeldFolder> {
  const own = `${OPEN_FOLDERS}/${handle.fd}`
  try {
    const real = await readlink(own)
    return { real, at: (name) => (name ? `${own}/${name}` : `${own}/.`), confirm: async () => {}, release: () => handle.close() }
  } catch (error) {
    await handle.close()
    throw error
  }
}

/** An entry of a held folder, itself held as a folder; fails where it is none, a link to one included. */
export async function holdChild({ at, folder, real }: Place): Promise<HeldFolder> {
  if (hasOpenFolders) return holdOpen(await open(at, FOLDER_FLAGS))
  await folder.confirm()
  if ((await lstat(at)).isSymbolicLink()) throw fileError('ENOTDIR', 'open', real)
  return holdFolder(real)
}

export const placeIn = (folder: HeldFolder, name: string): Place => ({
  folder,
  name,
  real: path.join(folder.real, name),
  at: folder.at(name),
})

/**
 * Runs `work` on the place that a path names. Links on the way are followed; one in the last step only with
 * `follow`, and each place that they lead to goes through `judge` first, which throws what is not allowed.
 */
export async function atPlace<Answer>(
  hostPath: string,
  { follow, judge }: { follow: boolean; judge: (real: string) => void },
  work: (place: Place) => Promise<Answer>,
): Promise<Answer> {
  let wanted = path.resolve(hostPath)
  for (let links = 0; links <= MAX_LINKS; links++) {
    const folder = await holdFolder(path.dirname(wanted))
    try {
      const place = placeIn(folder, path.basename(wanted))
      judge(place.real)
      const target = follow ? await linkTarget(place.at) : undefined
      if (target === undefined) return await work(place)
      wanted = path.resolve(folder.real, target)
    } finally {
      await folder.release()
    }
  }
  throw fileError('ELOOP', 'open', hostPath)
}

async function linkTarget(at: string): Promise<string | undefined> {
  try {
    return await readlink(at)
  } catch (error) {
    // EINVAL: no link. What is missing is the work's to say. (UNKNOWN is what Windows answers for other files.)
    if (['EINVAL', 'ENOENT', 'UNKNOWN'].includes(codeOf(error) ?? '')) return undefined
    throw error
  }
}
