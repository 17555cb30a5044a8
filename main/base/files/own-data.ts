import fs, { constants, type Dirent, type RmOptions } from 'node:fs'
import promises, { type FileHandle } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { shortPlace } from '@tesselwick/desktop/launches/claim-place.ts'
import { attempt } from '@tesselwick/shared/attempt.ts'
import { isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import {
  holdChild,
  holdWithin,
  placeInHeldFolder,
  removeHeld,
  withRealPath,
  type Place,
} from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { dataHome, homeDataLayout, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig, hasWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'

// The calls of `node:fs` for the app's own files, under the same names. They throw for any path outside the app's folders, so nobody can use
// them by mistake for a file of the person. Agents' programs write in some of the app's folders. There, the folder around the path is held
// during the call, and no link is followed.

export function readFile(file: string): Promise<Buffer>
export function readFile(file: string, encoding: 'utf8'): Promise<string>
export function readFile(file: string, encoding?: 'utf8'): Promise<Buffer | string> {
  return atOwn(file, ({ at, noFollow }) => promises.readFile(at, { encoding, flag: READ_FLAGS | noFollow }))
}
export function readFileSync(file: string): Buffer
export function readFileSync(file: string, encoding: 'utf8'): string
export function readFileSync(file: string, encoding?: 'utf8'): Buffer | string {
  // The types only know flags by name.
  const read = fs.readFileSync as (file: string, options: { encoding?: 'utf8' | undefined; flag: number }) => Buffer | string
  return atOwnNow(file, ({ at, noFollow }) => read(at, { encoding, flag: READ_FLAGS | noFollow }))
}

type WriteOptions = { flag?: 'a' | 'w' | 'wx'; mode?: number }
const WRITE_FLAGS = { a: constants.O_APPEND, w: constants.O_TRUNC, wx: constants.O_EXCL }

export const writeFile = async (file: string, content: string | Uint8Array, options?: WriteOptions): Promise<void> => {
  await using handle = await open(file, options?.flag ?? 'w', options?.mode)
  await handle.writeFile(content)
}
export const writeFileSync = (file: string, content: string | Uint8Array, options?: WriteOptions): void => {
  const descriptor = openSync(file, options?.flag ?? 'w', options?.mode)
  try {
    fs.writeFileSync(descriptor, content)
  } finally {
    fs.closeSync(descriptor)
  }
}

type Flags = keyof typeof WRITE_FLAGS | 'r'
const flagsOf = (flags: Flags | number) => {
  if (typeof flags === 'number') return flags
  return flags === 'r' ? READ_FLAGS : constants.O_WRONLY | constants.O_CREAT | WRITE_FLAGS[flags]
}

export const open = (file: string, flags: Flags | number = 'r', mode?: number): Promise<FileHandle> =>
  atOwn(file, ({ at, noFollow }) => promises.open(at, flagsOf(flags) | noFollow, mode))
export const openSync = (file: string, flags: Flags | number = 'r', mode?: number): number =>
  atOwnNow(file, ({ at, noFollow }) => fs.openSync(at, flagsOf(flags) | noFollow, mode))
export function chmodSync(file: string, mode: number): void {
  const descriptor = openSync(file)
  try {
    fs.fchmodSync(descriptor, mode)
  } finally {
    fs.closeSync(descriptor)
  }
}
export const utimesSync = (entry: string, accessed: Date, modified: Date): void =>
  atOwnNow(entry, ({ at, place }) => (place ? fs.lutimesSync : fs.utimesSync)(at, accessed, modified))

type Typed = { withFileTypes: true }
export function readdir(folder: string): Promise<string[]>
export function readdir(folder: string, options: Typed): Promise<Dirent[]>
export function readdir(folder: string, options?: Typed): Promise<string[] | Dirent[]> {
  return atOwn(folder, async ({ at, place }) => {
    using held = place && holdChild(place)
    return await promises.readdir(held?.at('') ?? at, options as Typed)
  })
}
export function readdirSync(folder: string): string[]
export function readdirSync(folder: string, options: Typed): Dirent[]
export function readdirSync(folder: string, options?: Typed): string[] | Dirent[] {
  return atOwnNow(folder, ({ at, place }) => {
    using held = place && holdChild(place)
    return fs.readdirSync(held?.at('') ?? at, options as Typed)
  })
}

/** The names in a folder. None if it is missing or can't be listed. */
export const ownNamesIn = (folder: string): string[] => attempt(() => readdirSync(folder)) ?? []

type FolderOptions = { mode?: number; recursive?: boolean }
export const mkdir = async (folder: string, options?: FolderOptions): Promise<void> => mkdirSync(folder, options)
export function mkdirSync(folder: string, { mode, recursive = false }: FolderOptions = {}): void {
  if (!recursive) return atOwnNow(folder, ({ at }) => fs.mkdirSync(at, { mode }))
  const file = path.resolve(folder)
  const { at: root, isShared } = ownFolderOf(file)
  // The app's own folders may be missing, too.
  fs.mkdirSync(isShared ? root : file, { mode, recursive })
  if (!isShared || file === root) return
  using around = holdWithin(root, path.dirname(file), { make: true })
  try {
    fs.mkdirSync(around.at(path.basename(file)), { mode })
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error
  }
}

/** Returns the path of a new folder, whose name begins like the given path. */
export const mkdtemp = async (start: string): Promise<string> => mkdtempSync(start)
export function mkdtempSync(start: string): string {
  // The path may end in a slash, and the new folder is then inside.
  const example = `${start}_`
  return atOwnNow(example, ({ at }) => path.join(path.dirname(example), path.basename(fs.mkdtempSync(at.slice(0, -1)))))
}

export const rm = async (entry: string, options?: RmOptions): Promise<void> =>
  atOwn(entry, async ({ at, place }) => (place && options?.recursive ? removeHeld(at) : promises.rm(at, options))).catch(
    unlessMissing(options),
  )
export function rmSync(entry: string, options?: RmOptions): void {
  try {
    atOwnNow(entry, ({ at, place }) => (place && options?.recursive ? removeHeld(at) : fs.rmSync(at, options)))
  } catch (error) {
    unlessMissing(options)(error)
  }
}
/** The folder around it may be gone, too. */
const unlessMissing = (options?: RmOptions) => (error: unknown) => {
  if (!options?.force || codeOf(error) !== 'ENOENT') throw error
}
export const rmdir = (folder: string): Promise<void> => atOwn(folder, ({ at }) => promises.rmdir(at))
export const rmdirSync = (folder: string): void => atOwnNow(folder, ({ at }) => fs.rmdirSync(at))
export const rename = (from: string, to: string): Promise<void> =>
  atOwn(from, (one) => atOwn(to, (other) => promises.rename(one.at, other.at)))
export const renameSync = (from: string, to: string): void =>
  atOwnNow(from, (one) => atOwnNow(to, (other) => fs.renameSync(one.at, other.at)))

/** `target` may lie anywhere. */
export const symlinkSync = (target: string, at: string, type?: 'junction'): void =>
  atOwnNow(at, (own) => fs.symlinkSync(target, own.at, type))
export const symlink = async (target: string, at: string): Promise<void> => symlinkSync(target, at)
export const linkSync = (existing: string, at: string): void => atOwnNow(at, (own) => fs.linkSync(existing, own.at))

type OwnFolder = {
  at: string
  /** Whether agents' programs can write inside. They can't replace the folder itself. */
  isShared: boolean
}

/** Where the app's code and everything that ships with it lie. In the built app, this file is part of a larger one. */
const APP_ROOT = path.resolve(import.meta.dirname, import.meta.filename.endsWith('.ts') ? '../../..' : '../..')

let userDataDir: string | undefined

/** Call this once, at the start. Before a workspace is open, nothing else tells where the app's data lies. */
export function setOwnDataFolder(folder: string): void {
  userDataDir = folder
}

let known: { for: unknown[]; folders: OwnFolder[] } | undefined

function ownFolders(): OwnFolder[] {
  const of = [hasWorkspaceConfig() ? getWorkspaceConfig() : undefined, dataHome(), os.tmpdir(), userDataDir]
  if (!known || of.some((each, index) => each !== known?.for[index])) known = { for: of, folders: foldersNow() }
  return known.folders
}

/** The innermost come first. */
function foldersNow(): OwnFolder[] {
  const home = homeDataLayout()
  const closed: (string | undefined)[] = [APP_ROOT, home.dataDir, userDataDir]
  const shared: (string | undefined)[] = [home.workDir, os.tmpdir()]
  if (hasWorkspaceConfig()) {
    // Tests open workspaces with only some of these folders.
    const config: Partial<WorkspaceConfig> = getWorkspaceConfig()
    const { appPlaces = [], registryDir, rootDir, runtimeDir, systemSkillsDir, uutilsDir, workspaceMachineDir: machineDir } = config
    closed.push(config.userDataDir, runtimeDir, machineDir, rootDir && workspaceLayout(rootDir).dataDir)
    closed.push(registryDir, systemSkillsDir, uutilsDir, ...appPlaces)
    const { appServers, chatTemp, chatTools } = WORKSPACE_MACHINE_ENTRIES
    shared.push(config.workFoldersDir, ...[appServers, chatTemp, chatTools].map((name) => machineDir && path.join(machineDir, name)))
  }
  const there = (folders: (string | undefined)[], isShared: boolean) => folders.flatMap((at) => (at ? { at, isShared } : []))
  return [...there(closed, false), ...there(shared, true)].toSorted((one, other) => other.at.length - one.at.length)
}

/**
 * On disks that have none of the app's folders, what agents remove keeps a name in a folder like this, until it goes to the trash beside it. A
 * file can only have a second name on its own disk.
 */
const KEPT_ELSEWHERE = `/.Trash-${process.getuid?.()}/tesselwick`

export const keptElsewhereIn = (folder: string): string => path.join(folder, KEPT_ELSEWHERE)

/**
 * The one for what is removed from a folder, given its real path: as far up on its disk as this account may write. Undefined where nothing can
 * be changed.
 */
export function keptElsewhereOn(folder: string): string | undefined {
  const { dev } = fs.lstatSync(folder)
  let top: string | undefined
  for (let at = folder; fs.lstatSync(at).dev === dev; at = path.dirname(at)) {
    if (mayWriteIn(at)) top = at
    if (path.dirname(at) === at) break
  }
  return top && keptElsewhereIn(top)
}

/** The same, but undefined on the disk that has the app's own folders, and for a folder that is gone. */
export function keptElsewhereFor(folder: string): string | undefined {
  try {
    const isOnOwnDisk = fs.lstatSync(folder).dev === fs.lstatSync(getWorkspaceConfig().workspaceMachineDir).dev
    return isOnOwnDisk ? undefined : keptElsewhereOn(folder)
  } catch {
    return undefined
  }
}

function mayWriteIn(folder: string): boolean {
  try {
    fs.accessSync(folder, constants.W_OK | constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The folder of this kind that a path is in, or that it names. */
export function keptElsewhere(file: string): string | undefined {
  const at = `${file}/`.indexOf(`${KEPT_ELSEWHERE}/`)
  return at < 0 ? undefined : file.slice(0, at + KEPT_ELSEWHERE.length)
}

/** The innermost of the app's folders around a path. Throws if there is none. */
function ownFolderOf(file: string): OwnFolder {
  const elsewhere = keptElsewhere(file)
  if (elsewhere !== undefined) return { at: elsewhere, isShared: true }
  const isAround = ({ at, isShared }: OwnFolder) => (isShared ? isBelow : isAtOrIn)(at, file)
  const found = ownFolders().find(isAround) ?? realFolders().find(isAround)
  if (!found) throw withCode('EACCES', `${file} is not in the app's own folders`)
  return found
}

/** For paths in which links were followed. */
const realFolders = (): OwnFolder[] => [
  ...ownFolders().map(({ at, isShared }) => ({ at: realPath(at), isShared })),
  ...placesOutsideHome().map((at) => ({ at, isShared: false })),
]

/** For sockets whose paths would be too long, and for what some home folders on servers can't hold. Most computers have none of these folders. */
export function placesOutsideHome(): string[] {
  if (process.platform === 'win32') return []
  const { XDG_RUNTIME_DIR: ofSession } = process.env
  return [...(ofSession && path.isAbsolute(ofSession) ? [shortPlace(ofSession)] : []), shortPlace()]
}

function realPath(folder: string): string {
  try {
    return fs.realpathSync.native(folder)
  } catch {
    // It isn't there yet.
    return folder
  }
}

type OwnPlace = Disposable & {
  /** The path for `node:fs`. */
  at: string
  /** A flag for opening the file. */
  noFollow: number
  /** What is held, where agents can write. */
  place?: Place
}

function ownPlace(given: string): OwnPlace {
  const file = path.resolve(given)
  const { at: root, isShared } = ownFolderOf(file)
  if (!isShared) return { at: file, noFollow: 0, [Symbol.dispose]: () => {} }
  const folder = holdWithin(root, path.dirname(file))
  const place = placeInHeldFolder(folder, path.basename(file))
  return { at: place.at, noFollow: NO_FOLLOW, place, [Symbol.dispose]: () => folder[Symbol.dispose]() }
}

async function atOwn<Answer>(file: string, work: (own: OwnPlace) => Promise<Answer>): Promise<Answer> {
  using own = ownPlace(file)
  try {
    return await work(own)
  } catch (error) {
    throw own.place ? withRealPath(error, own.at, own.place.real) : error
  }
}

function atOwnNow<Answer>(file: string, work: (own: OwnPlace) => Answer): Answer {
  using own = ownPlace(file)
  try {
    return work(own)
  } catch (error) {
    throw own.place ? withRealPath(error, own.at, own.place.real) : error
  }
}
