import { closeSync, constants, existsSync, openSync, readlinkSync, type Stats } from 'node:fs'
import { lstat, mkdir, readlink, realpath, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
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
  /** Fails when what was opened by a name here is not what lies here; to be asked before its content is touched. */
  confirm: (name: string, opened: FileHandle) => Promise<void>
  release: () => void
}

/** A place in a held folder, not followed if it is a link. */
export type Place = {
  folder: HeldFolder
  name: string
  real: string
  at: string
  /** What lay there when its links were followed. */
  found?: Stats | undefined
}

/** Linux gives each open folder a path of its own, which no swap of names changes. */
const OPEN_FOLDERS = '/proc/self/fd'
const hasOpenFolders = process.platform === 'linux' && existsSync(OPEN_FOLDERS)
/** Opens a folder only to go through it, which needs no leave to list it. Node has no name for the flag. */
const O_PATH = 0o10000000
const FOLDER_FLAGS = O_PATH | constants.O_DIRECTORY | NO_FOLLOW

const MAX_LINKS = 40

export async function holdFolder(folder: string): Promise<HeldFolder> {
  const found = await realpath(folder)
  if (hasOpenFolders) return holdOpen(found)
  return {
    real: found,
    at: (name) => path.join(found, name),
    confirm: (name, opened) => confirmAt(found, name, opened),
    release: () => {},
  }
}

/**
 * Where no open folder has a path of its own, whoever swaps folders would have to hit the gap between every two of
 * these looks, each time the right way round.
 */
const CONFIRMING_LOOKS = 12

async function confirmAt(folder: string, name: string, opened: FileHandle) {
  const { dev, ino } = await opened.stat({ bigint: true })
  for (let look = 0; look < CONFIRMING_LOOKS; look++) {
    const there = await lstat(path.join(folder, name), { bigint: true })
    const isSame = there.dev === dev && there.ino === ino && (await realpath(folder)) === folder
    if (!isSame) throw fileError('EACCES', 'open', path.join(folder, name))
  }
}

/** Done at once: the folder was looked up a moment ago, so that nothing here waits for a disk. */
function holdOpen(folder: string): HeldFolder {
  const descriptor = openSync(folder, FOLDER_FLAGS)
  const own = `${OPEN_FOLDERS}/${descriptor}`
  try {
    const real = readlinkSync(own)
    return { real, at: (name) => `${own}/${name || '.'}`, confirm: async () => {}, release: () => closeSync(descriptor) }
  } catch (error) {
    closeSync(descriptor)
    throw error
  }
}

/** An entry of a held folder, itself held as a folder; fails where it is none, a link to one included. */
export async function holdChild({ at, real }: Place): Promise<HeldFolder> {
  if (hasOpenFolders) return holdOpen(at)
  const there = await lstat(at, { bigint: true })
  if (there.isSymbolicLink()) throw fileError('ENOTDIR', 'open', real)
  const child = await holdFolder(real)
  // By its path it could not be told: a disk that ignores case opens "documents", and calls it "Documents".
  const { dev, ino } = await lstat(child.real, { bigint: true })
  if (dev !== there.dev || ino !== there.ino) throw fileError('EACCES', 'open', real)
  return child
}

/** Holds a folder somewhere in `root`. A link on the way there fails, and with `make` what is missing is made. */
export async function holdWithin(root: string, folder: string, { make = false } = {}): Promise<HeldFolder> {
  const below = hostPathWithin(root, folder)
  if (below === null) throw fileError('EACCES', 'open', folder)
  let held = await holdFolder(root)
  for (const name of below.split('/').filter(Boolean)) {
    const around = held
    try {
      const place = placeIn(around, name)
      if (make) await mkdir(place.at).catch(ignoreExisting)
      held = await holdChild(place)
    } finally {
      around.release()
    }
  }
  return held
}

function ignoreExisting(error: unknown) {
  if (codeOf(error) !== 'EEXIST') throw error
}

export const placeIn = (folder: HeldFolder, name: string): Place => ({
  folder,
  name,
  real: path.join(folder.real, name),
  at: folder.at(name),
})

export type Following = {
  follow: boolean
  judge: (real: string) => void
  /** Where a place that a link leads to lies for its writer, who may know another folder by the same name. */
  meant?: ((place: string) => string) | undefined
}

/**
 * Runs `work` on the place that a path names. Links on the way are followed; one in the last step only with
 * `follow`, and each place that they lead to goes through `judge` first, which throws what is not allowed.
 */
export async function atPlace<Answer>(
  hostPath: string,
  { follow, judge, meant }: Following,
  work: (place: Place) => Promise<Answer>,
): Promise<Answer> {
  let wanted = path.resolve(hostPath)
  for (let links = 0; links <= MAX_LINKS; links++) {
    const place = await holdPlace(wanted, meant)
    const { folder } = place
    try {
      judge(place.real)
      const found = follow ? await lookAt(place.at) : undefined
      if (!found?.isSymbolicLink()) return await work({ ...place, found })
      const target = path.resolve(folder.real, await readlink(place.at))
      wanted = meant?.(target) ?? target
    } finally {
      folder.release()
    }
  }
  throw fileError('ELOOP', 'open', hostPath)
}

/** The place of a path in its folder, held; `meant` decides where links on the way lead. */
async function holdPlace(wanted: string, meant: Following['meant'], links = MAX_LINKS): Promise<Place> {
  const [around, name] = [path.dirname(wanted), path.basename(wanted)]
  if (!meant) return placeIn(await holdFolder(around), name)
  const folder = await holdFolder(around).catch((error: unknown) => {
    // What a link leads to may be there only for its writer.
    if (codeOf(error) !== 'ENOENT') throw error
    return undefined
  })
  const found = folder?.real ?? canonicalizeThroughMissing(around)
  const real = found === null ? undefined : path.join(found, name)
  if (folder && real !== undefined && meant(real) === real) return placeIn(folder, name)
  folder?.release()
  if (real === undefined || meant(real) === real || links === 0) throw fileError('ENOENT', 'open', wanted)
  return holdPlace(meant(real), meant, links - 1)
}

async function lookAt(at: string): Promise<Stats | undefined> {
  try {
    return await lstat(at)
  } catch (error) {
    // What is missing is the work's to say.
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}
