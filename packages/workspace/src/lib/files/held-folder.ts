import {
  chmodSync,
  closeSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  rmdirSync,
  rmSync,
  type Stats,
  writeFileSync,
} from 'node:fs'
import { lstat, open, readlink, realpath, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { codeOf, NO_FOLLOW, NO_WAIT, openFileNow, openToRead, READ_FLAGS, withCode } from './own-file.ts'

// The one way by which the app opens a path where programs of an agent write too. Between the moment in which a path is judged and the
// moment in which it is used, such a program may swap a folder on it for a link. So the folder is opened first and judged by where it
// really is, and what is read, written, moved or served is an entry of that open folder.

/** A folder that stays the same one while it is worked in. It is let go at the end of the block that says `using`. */
export type HeldFolder = Disposable & {
  /** Where the folder really is, and by now may have been. */
  real: string
  /** Where it is at this moment. */
  now: () => string
  /** The path by which an entry of this very folder is opened. */
  at: (name: string) => string
  /** Fails when what was opened by a name here is not what lies here; to be asked before its content is touched. */
  confirm: (name: string, opened: FileHandle) => Promise<void>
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

/** Linux gives each open folder a path of its own, which no swap of names changes, and which the app's other processes can use as well. */
const hasOpenFolders = process.platform === 'linux' && existsSync('/proc/self/fd')
const OPEN_FOLDERS = hasOpenFolders ? `/proc/${readlinkSync('/proc/self')}/fd` : ''
/** Opens a folder only to go through it, which needs no leave to list it. Node has no name for the flag. */
const O_PATH = 0o10000000
const FOLDER_FLAGS = O_PATH | constants.O_DIRECTORY

const MAX_LINKS = 40

/** Holds the folder to which a path leads. */
export const holdFolder = async (folder: string): Promise<HeldFolder> => holdFound(await realpath(folder))

/** The same at once, for folders on a disk that has just answered. */
export const holdFolderNow = (folder: string): HeldFolder =>
  hasOpenFolders ? holdOpen(folder, FOLDER_FLAGS) : lookedAt(realpathSync.native(folder))

/** Done at once: the folder was looked up a moment ago, so that nothing here waits for a disk. */
const holdFound = (found: string) => (hasOpenFolders ? holdOpen(found) : lookedAt(found))

/** Where a folder can't be held, it is looked at again. */
function lookedAt(found: string): HeldFolder {
  return {
    real: found,
    now: () => found,
    at: (name) => path.join(found, name),
    confirm: (name, opened) => confirmAt(found, name, opened),
    [Symbol.dispose]: () => {},
  }
}

function holdOpen(folder: string | Buffer, flags = FOLDER_FLAGS | NO_FOLLOW): HeldFolder {
  const descriptor = openSync(folder, flags)
  const own = `${OPEN_FOLDERS}/${descriptor}`
  try {
    const real = readlinkSync(own)
    return {
      real,
      now: () => readlinkSync(own),
      at: (name) => `${own}/${name || '.'}`,
      confirm: async () => {},
      [Symbol.dispose]: () => closeSync(descriptor),
    }
  } catch (error) {
    closeSync(descriptor)
    throw error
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
    if (!isSame) throw withCode('EACCES', `${path.join(folder, name)} is not what was opened`)
  }
}

export const placeIn = (folder: HeldFolder, name: string): Place => ({
  folder,
  name,
  real: path.join(folder.real, name),
  at: folder.at(name),
})

/** An entry of a held folder, itself held as a folder; fails where it is none, a link to one included. */
export const holdChild = ({ at, real }: Place): HeldFolder => holdUnlinked(at, real)

/** The same by its path, which on Linux may be no text. */
export function holdUnlinked(at: string | Buffer, real = at.toString()): HeldFolder {
  try {
    if (hasOpenFolders) return holdOpen(at)
    const there = lstatSync(at, { bigint: true })
    if (!there.isDirectory()) throw withCode('ENOTDIR', real)
    const child = holdFolderNow(real)
    // By its path it could not be told: a disk that ignores case opens "documents", and calls it "Documents".
    const { dev, ino } = lstatSync(child.real, { bigint: true })
    if (dev !== there.dev || ino !== there.ino) throw withCode('EACCES', `${real} is not what it was`)
    return child
  } catch (error) {
    if (codeOf(error) !== 'ENOTDIR') throw namedAs(error, at.toString(), real)
    const isLink = lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()
    throw isLink ? withCode('ELOOP', `${real} is a symbolic link`) : withCode('ENOTDIR', `${real} is not a folder`)
  }
}

type Within = {
  /** Makes what is missing below the root. */
  make?: boolean
  /** Asked of a link below the root, with where it really leads. Without it, none is followed. */
  mayLead?: ((real: string) => boolean) | undefined
}

/** Holds a folder somewhere in `root`, on a disk that has just answered. A link on the way there fails. */
export function holdWithin(root: string, folder: string, { make = false, mayLead }: Within = {}): HeldFolder {
  const below = hostPathWithin(root, folder)
  if (below === null) throw withCode('EACCES', `${folder} is not in ${root}`)
  let held = holdFolderNow(root)
  for (const name of below.split('/').filter(Boolean)) {
    using around = held
    const place = placeIn(around, name)
    if (make) makeFolder(place)
    held = (mayLead && holdLed(place, mayLead)) ?? holdChild(place)
  }
  return held
}

function makeFolder({ at, real }: Place) {
  try {
    mkdirSync(at)
  } catch (error) {
    // Another process may make it at the same moment; what counts is what is there afterwards.
    if (codeOf(error) !== 'EEXIST') throw namedAs(error, at, real)
  }
}

function holdLed({ at }: Place, mayLead: (real: string) => boolean): HeldFolder | undefined {
  if (!lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()) return undefined
  const led = holdFolderNow(at)
  if (mayLead(led.real)) return led
  led[Symbol.dispose]()
  return undefined
}

type Following = {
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
  { follow, judge, meant = (place) => place }: Following,
  work: (place: Place) => Promise<Answer>,
): Promise<Answer> {
  let wanted = path.resolve(hostPath)
  for (let links = 0; links <= MAX_LINKS; links++) {
    const place = await holdPlace(wanted, meant)
    using folder = place.folder
    judge(place.real)
    const found = follow ? await lookAt(place.at) : undefined
    if (!found?.isSymbolicLink())
      return await work({ ...place, found }).catch((error: unknown) => {
        throw namedAs(error, place.at, place.real)
      })
    wanted = meant(path.resolve(folder.real, await readlink(place.at)))
  }
  throw withCode('ELOOP', `too many links on the way to ${hostPath}`)
}

/** The place of a path in its folder, held; `meant` decides where links on the way lead. */
async function holdPlace(wanted: string, meant: (place: string) => string, links = MAX_LINKS): Promise<Place> {
  const [around, name] = [path.dirname(wanted), path.basename(wanted)]
  const folder = await holdFolder(around).catch(async (error: unknown) => {
    // What a link on the way leads to may be there only for its writer.
    if (codeOf(error) !== 'ENOENT' || links === 0 || around === path.dirname(around)) throw error
    const place = await holdPlace(around, meant, links - 1)
    using outer = place.folder
    if (!(await lstat(place.at)).isSymbolicLink()) return holdChild(place)
    const led = path.resolve(outer.real, await readlink(place.at))
    return (await holdPlace(path.join(led, name), meant, links - 1)).folder
  })
  const own = meant(path.join(folder.real, name))
  if (own === path.join(folder.real, name)) return placeIn(folder, name)
  folder[Symbol.dispose]()
  if (links === 0) throw withCode('ENOENT', wanted)
  return holdPlace(own, meant, links - 1)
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

/** Opens what lies at a held place, and no link there; a pipe in its place holds up nobody. The caller closes it. */
export async function openPlace({ at, folder, name, real }: Place, flags: number, mode?: number): Promise<FileHandle> {
  const opened = await open(at, flags | NO_FOLLOW | NO_WAIT, mode).catch((error: unknown) => {
    throw namedAs(error, at, real)
  })
  try {
    await folder.confirm(name, opened)
    return opened
  } catch (error) {
    await opened.close()
    throw error
  }
}

/** Removes what lies at a place of a held folder, with all that a folder holds, and nothing to which a link there leads. */
export function removeHeld(at: string | Buffer): void {
  const found = lstatSync(at, { throwIfNoEntry: false })
  if (!found) return
  if (!found.isDirectory()) return rmSync(at, { force: true })
  using folder = holdUnlinked(at)
  // One that may not be changed keeps what it holds, and one that may not be entered has no "." either.
  if ((found.mode & 0o700) !== 0o700) chmodSync(folder.at('').replace(/\/\.$/, ''), 0o700)
  for (const name of readdirSync(folder.at(''), 'buffer')) removeHeld(Buffer.concat([Buffer.from(folder.at('')), SEPARATOR, name]))
  rmdirSync(at)
}
const SEPARATOR = Buffer.from(path.sep)

/** Nothing from this folder itself downwards may be a link. */
type OwnFile = { file: string; folder: string }

/** Opens a file for the caller's flags and answers its descriptor; refuses links on the way and in its place. */
export function openOwnFile({ file, flags, folder, make = false }: OwnFile & { flags: number; make?: boolean }): number {
  if (make) mkdirSync(path.dirname(folder), { recursive: true })
  using around = holdWithin(path.dirname(folder), path.dirname(file), { make })
  const place = placeIn(around, path.basename(file))
  refuseLink(place)
  try {
    return openFileNow(place.at, flags | NO_FOLLOW | NO_WAIT)
  } catch (error) {
    throw namedAs(error, place.at, place.real)
  }
}

/** Writes a new file whole, with the folders around it; fails where anything has its name. */
export function writeNewOwnFile(of: OwnFile, content: string | Uint8Array): void {
  const descriptor = openOwnFile({ ...of, flags: constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, make: true })
  try {
    writeFileSync(descriptor, content)
  } finally {
    closeSync(descriptor)
  }
}

/** The same for reading; a file that must first be downloaded is waited for off the main thread. */
export async function openOwnFileToRead({ file, folder }: OwnFile): Promise<FileHandle> {
  using around = holdWithin(path.dirname(folder), path.dirname(file))
  const place = placeIn(around, path.basename(file))
  refuseLink(place)
  try {
    return await openToRead(place.at, READ_FLAGS | NO_FOLLOW)
  } catch (error) {
    throw namedAs(error, place.at, place.real)
  }
}

/** Windows has no flag for it. */
function refuseLink({ at, real }: Place) {
  if (!NO_FOLLOW && lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()) throw withCode('ELOOP', `${real} is a symbolic link`)
}

/** A failure told of the place that everybody knows, not of the open folder's own path. */
export function namedAs(error: unknown, at: string, real: string): unknown {
  if (!(error instanceof Error)) return error
  error.message = error.message.replaceAll(at, real)
  if ('path' in error && typeof error.path === 'string') error.path = error.path.replace(at, real)
  return error
}
