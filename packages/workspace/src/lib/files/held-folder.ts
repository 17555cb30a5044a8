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
import { refuseMounted } from './mount-table.ts'
import { codeOf, MAX_LINKS, NO_FOLLOW, NO_WAIT, openFileNow, openToRead, READ_FLAGS, withCode } from './own-file.ts'
import { fromBytes, inBytes } from './path-bytes.ts'

// Opens paths safely in folders where an agent's programs can write too. Between checking a path and using it, such a program could replace
// a folder in it by a link. So the folder is opened first, its real location is checked, and all reading, writing and moving then happens
// through the open folder. Whatever copies, replaces, moves or trashes takes a `Place`, which only `atPlace` and its neighbours here hand
// out. To read a single file, wherever it lies, use `openJudged`.

/** A folder that can't be exchanged while it is in use. Declare it with `using`, which releases it at the end of the block. */
export type HeldFolder = Disposable & {
  /** The folder's real path when it was opened. It may have moved since. */
  real: string
  /** The folder's current path. */
  now: () => string
  /** The path by which to open an entry of exactly this folder. */
  at: (name: string) => string
  /** Throws if an opened file isn't the entry with this name in the folder. Call this before using its content. */
  confirm: (name: string, opened: FileHandle) => Promise<void>
}

declare const JUDGED: unique symbol
/** The path by which to open an entry of a judged folder. `held-calls.ts` has the calls that take only these. */
export type HeldPath = string & { readonly [JUDGED]: 'path' }
/** A held folder of which it is known that the way there was allowed. */
export type JudgedFolder = Omit<HeldFolder, 'at'> & { readonly [JUDGED]: 'folder'; at: (name: string) => HeldPath }

/**
 * An entry of a judged folder, for as long as that is held. If it is a link, the link itself. Nothing outside this file can make one, so
 * whoever has one may work there. Pass on the place itself, or `at` to what only takes paths; `real` is for showing and comparing.
 */
export type Place = {
  readonly [JUDGED]: 'place'
  folder: JudgedFolder
  name: string
  real: string
  at: HeldPath
  /** What was there when links were followed. */
  found?: Stats | undefined
}

/** On Linux, every open folder has a path of its own. It stays valid if names change, and the app's other processes can use it too. */
const hasOpenFolders = process.platform === 'linux' && existsSync('/proc/self/fd')
const OPEN_FOLDERS = hasOpenFolders ? `/proc/${readlinkSync('/proc/self')}/fd` : ''
/** Opens a folder just to access its entries, which doesn't require permission to list it. Node.js has no constant for this flag. */
const O_PATH = 0o10000000
const FOLDER_FLAGS = O_PATH | constants.O_DIRECTORY

/** Holds the folder to which a path leads, following links. */
export const holdFolder = async (folder: string): Promise<HeldFolder> => holdFound(await realpath(folder))

/** Like `holdFolder`, but synchronous. Only for folders on a disk that has just responded. */
export const holdFolderNow = (folder: string): HeldFolder =>
  hasOpenFolders ? holdOpen(inBytes(folder), FOLDER_FLAGS) : lookedAt(realpathSync.native(folder))

/** Synchronous, because the folder has just been looked up and the disk won't block. */
const holdFound = (found: string) => (hasOpenFolders ? holdOpen(found) : lookedAt(found))

/** A substitute for systems on which folders can't be held. It checks the path again instead. */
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
    const real = typeof folder === 'string' ? readlinkSync(own) : fromBytes(readlinkSync(own, 'buffer'))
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
 * How often to check the path on systems where open folders have no path of their own. To go unnoticed, an attacker would have to swap the
 * folder back and forth between all of these checks.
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

/** Throws if an open file isn't the one at this real path. Linux knows where a file is open, so there is nothing to check. */
export const confirmOpen = async (real: string, opened: FileHandle): Promise<void> =>
  hasOpenFolders ? undefined : confirmAt(path.dirname(real), path.basename(real), opened)

/** A path by which the app's other processes can open exactly what is open here. On systems without such paths, the real path. */
export const pathOfHeld = (descriptor: number, real: string): string => (hasOpenFolders ? `${OPEN_FOLDERS}/${descriptor}` : real)

export function placeInHeldFolder(folder: JudgedFolder, name: string): Place {
  if (name === '..' || path.basename(name) !== name) throw withCode('EINVAL', `${name} is not a name in ${folder.real}`)
  return { folder, name, real: path.join(folder.real, name), at: folder.at(name) } as Place
}

/** The place with another name in the same folder, such as for a file that is to replace the one there. */
export const placeBeside = ({ folder }: Place, name: string): Place => placeInHeldFolder(folder, name)

/** Holds an entry of a held folder as a folder. Throws if the entry isn't a folder, or is a link to one. */
export const holdChild = ({ at, real }: Place): JudgedFolder => judged(holdUnlinked(at, real))

const judged = (folder: HeldFolder) => folder as JudgedFolder

/** Holds a folder whose real path was judged. Throws if something else, such as a link, has taken its place. */
export function holdJudged(real: string): JudgedFolder {
  const folder = holdFolderNow(real)
  if (folder.real === real) return judged(folder)
  folder[Symbol.dispose]()
  throw withCode('ELOOP', `${real} is another folder by now`)
}

/** Like `holdChild`, but takes the path. On Linux, that may not be valid text. */
export function holdUnlinked(at: string | Buffer, real = at.toString()): HeldFolder {
  try {
    if (hasOpenFolders) return holdOpen(at)
    const there = lstatSync(at, { bigint: true })
    if (!there.isDirectory()) throw withCode('ENOTDIR', real)
    const child = holdFolderNow(real)
    // Compare the ids on disk, not the paths: a disk that ignores case opens "documents" but calls it "Documents".
    const { dev, ino } = lstatSync(child.real, { bigint: true })
    if (dev !== there.dev || ino !== there.ino) throw withCode('EACCES', `${real} is not what it was`)
    return child
  } catch (error) {
    if (codeOf(error) !== 'ENOTDIR') throw withRealPath(error, at.toString(), real)
    const isLink = lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()
    throw isLink ? withCode('ELOOP', `${real} is a symbolic link`) : withCode('ENOTDIR', `${real} is not a folder`)
  }
}

/**
 * Opens exactly what lies at a real path that was judged, only to refer to it, such as for a sandbox. Throws if something else has taken its
 * place. Only for Linux.
 */
export function openItself(real: string): number {
  const descriptor = openSync(real, O_PATH | NO_FOLLOW)
  if (readlinkSync(`${OPEN_FOLDERS}/${descriptor}`) === real) return descriptor
  closeSync(descriptor)
  throw withCode('ELOOP', `${real} is another place by now`)
}

type Within = {
  /** Creates missing folders below the root. */
  make?: boolean
  /** Called for each link below the root with the real path that it leads to. Without this function, no links are followed. */
  mayLead?: ((real: string) => boolean) | undefined
}

/**
 * Holds a folder inside `root`, on a disk that has just responded. Throws if there is a link on the way. No agent may be able to exchange
 * `root` itself.
 */
export function holdWithin(root: string, folder: string, { make = false, mayLead }: Within = {}): JudgedFolder {
  const below = hostPathWithin(root, folder)
  if (below === null) throw withCode('EACCES', `${folder} is not in ${root}`)
  let held = judged(holdFolderNow(root))
  for (const name of below.split('/').filter(Boolean)) {
    using around = held
    const place = placeInHeldFolder(around, name)
    if (make) makeFolder(place)
    held = (mayLead && holdLed(place, mayLead)) ?? holdChild(place)
  }
  return held
}

/** Runs `work` on an entry of a folder inside `root`, which is held like by `holdWithin`. For what lies in folders of the app or of a chat. */
export async function atPlaceWithin<Answer>(
  root: string,
  hostPath: string,
  work: (place: Place) => Answer | Promise<Answer>,
  within?: Within,
): Promise<Answer> {
  using folder = holdWithin(root, path.dirname(hostPath), within)
  return await work(placeInHeldFolder(folder, path.basename(hostPath)))
}

function makeFolder({ at, real }: Place) {
  try {
    mkdirSync(at)
  } catch (error) {
    // Another process may create the folder at the same moment. That is fine, as it is checked next.
    if (codeOf(error) !== 'EEXIST') throw withRealPath(error, at, real)
  }
}

function holdLed({ at }: Place, mayLead: (real: string) => boolean): JudgedFolder | undefined {
  if (!lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()) return undefined
  const led = judged(holdFolderNow(at))
  if (mayLead(led.real)) return led
  led[Symbol.dispose]()
  return undefined
}

type Following = {
  follow: boolean
  judge: (real: string) => void
  /** Translates the target of a link, because the program that made the link may know a different folder by that path. */
  meant?: ((place: string) => string) | undefined
}

/**
 * Runs `work` on the entry that a path names. Follows links on the way, and a link in the last step only if `follow` is set. Each place is
 * first passed to `judge`, which throws if access isn't allowed.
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
        throw withRealPath(error, place.at, place.real)
      })
    wanted = meant(path.resolve(folder.real, await readlink(place.at)))
  }
  throw withCode('ELOOP', `too many links on the way to ${hostPath}`)
}

/** Holds the folder that contains a path, for `atPlace` to judge. `meant` translates the targets of links on the way. */
async function holdPlace(wanted: string, meant: (place: string) => string, links = MAX_LINKS): Promise<Place> {
  const [around, name] = [path.dirname(wanted), path.basename(wanted)]
  const folder = await holdFolder(around).then(judged, async (error: unknown) => {
    // A link may lead to a path that only exists for the program that made it.
    if (codeOf(error) !== 'ENOENT' || links === 0 || around === path.dirname(around)) throw error
    const place = await holdPlace(around, meant, links - 1)
    using outer = place.folder
    if (!(await lstat(place.at)).isSymbolicLink()) return holdChild(place)
    const led = path.resolve(outer.real, await readlink(place.at))
    return (await holdPlace(path.join(led, name), meant, links - 1)).folder
  })
  const own = meant(path.join(folder.real, name))
  if (own === path.join(folder.real, name)) return placeInHeldFolder(folder, name)
  folder[Symbol.dispose]()
  if (links === 0) throw withCode('ENOENT', wanted)
  return holdPlace(own, meant, links - 1)
}

async function lookAt(at: string): Promise<Stats | undefined> {
  try {
    return await lstat(at)
  } catch (error) {
    // `work` decides what to do if nothing is there.
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Opens the file at a held place. Refuses links and never blocks on a pipe. The caller must close the file. */
export async function openPlace({ at, folder, name, real }: Place, flags: number, mode?: number): Promise<FileHandle> {
  const opened = await open(at, flags | NO_FOLLOW | NO_WAIT, mode).catch((error: unknown) => {
    throw withRealPath(error, at, real)
  })
  try {
    await folder.confirm(name, opened)
    return opened
  } catch (error) {
    await opened.close()
    throw error
  }
}

/**
 * Removes an entry of a held folder, including a folder's contents. Removes links, but not what they lead to. Throws before anything is
 * removed if another disk is mounted in it.
 */
export function removeHeld(at: string | Buffer): void {
  if (lstatSync(at, { throwIfNoEntry: false })?.isDirectory()) {
    using folder = holdUnlinked(at)
    refuseMounted(folder.real)
  }
  removeNow(at)
}

function removeNow(at: string | Buffer): void {
  const found = lstatSync(at, { throwIfNoEntry: false })
  if (!found) return
  if (!found.isDirectory()) return rmSync(at, { force: true })
  using folder = holdUnlinked(at)
  // The contents of a read-only folder can't be removed, so make it writable first. The path must not end in "/.", because a folder without
  // access rights has no such entry.
  if ((found.mode & 0o700) !== 0o700) chmodSync(folder.at('').replace(/\/\.$/, ''), 0o700)
  for (const name of readdirSync(folder.at(''), 'buffer')) removeNow(Buffer.concat([Buffer.from(folder.at('')), SEPARATOR, name]))
  rmdirSync(at)
}
const SEPARATOR = Buffer.from(path.sep)

/** A file inside a folder. Neither that folder nor anything below it may be a link. */
type OwnFile = { file: string; folder: string }

/** Opens a file with the given flags and returns its descriptor. Refuses links, both on the way and in place of the file. */
export function openOwnFile({ file, flags, folder, make = false }: OwnFile & { flags: number; make?: boolean }): number {
  if (make) mkdirSync(path.dirname(folder), { recursive: true })
  using around = holdWithin(path.dirname(folder), path.dirname(file), { make })
  const place = placeInHeldFolder(around, path.basename(file))
  refuseLink(place)
  try {
    return openFileNow(place.at, flags | NO_FOLLOW | NO_WAIT)
  } catch (error) {
    throw withRealPath(error, place.at, place.real)
  }
}

/** Writes a new file and creates missing folders. Throws if the name is already taken. */
export function writeNewOwnFile(of: OwnFile, content: string | Uint8Array): void {
  const descriptor = openOwnFile({ ...of, flags: constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, make: true })
  try {
    writeFileSync(descriptor, content)
  } finally {
    closeSync(descriptor)
  }
}

/** Opens a file for reading, like `openOwnFile`. If it has to be downloaded first, the main thread isn't blocked. */
export async function openOwnFileToRead({ file, folder }: OwnFile): Promise<FileHandle> {
  using around = holdWithin(path.dirname(folder), path.dirname(file))
  const place = placeInHeldFolder(around, path.basename(file))
  refuseLink(place)
  try {
    return await openToRead(place.at, READ_FLAGS | NO_FOLLOW)
  } catch (error) {
    throw withRealPath(error, place.at, place.real)
  }
}

/** Windows has no flag that refuses links, so check for them. */
function refuseLink({ at, real }: Place) {
  if (!NO_FOLLOW && lstatSync(at, { throwIfNoEntry: false })?.isSymbolicLink()) throw withCode('ELOOP', `${real} is a symbolic link`)
}

/** Replaces the internal path of an open folder in an error by the real path. */
export function withRealPath(error: unknown, at: string, real: string): unknown {
  if (!(error instanceof Error)) return error
  error.message = error.message.replaceAll(at, real)
  if ('path' in error && typeof error.path === 'string') error.path = error.path.replace(at, real)
  return error
}
