import { constants, type Dirent, type Stats } from 'node:fs'
import { access, lstat, readlink, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { FolderOperation, Reach } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import {
  atPlace,
  holdChild,
  openPlace,
  placeInHeldFolder,
  type JudgedFolder,
  type Place,
} from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt, type JudgedFile } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { link, mkdir, open, readdir, rename, rmdir, symlink, unlink } from '@tesselwick/workspace/lib/files/held-calls.ts'
import type { ByteString, CpOptions, FsStat, MkdirOptions, RmOptions } from 'just-bash'
import { macosGuardedRoot, watchForMacosAsking } from '../../permissions/mac/macos-prompts.ts'
import { heldBelow, reachOf } from '../../permissions/rules/reach.ts'
import { ownChanges } from '../changes/own-changes.ts'
import type { Layout, ShellFileSystem } from '../contracts.ts'
import { isMadeBy } from '../paths/repositories-made.ts'
import { hostPathIn, linkTargetMapper, resolveHostPath, shellPathIn } from '../paths/layout.ts'
import { silentPlaceOn } from '../../base/disks/silent-disks.ts'
import { holds, isStill, replaceRead } from '../../base/files/replace-read.ts'
import { reachesSystem } from '../../base/system-calls.ts'
import { pathRefusal, type RefusalOptions } from '../paths/refusals.ts'
import { hostPathOf, normalizePath, shellPath } from '../paths/spelling.ts'
import { fileError, MAX_PATH_LENGTH, withShownPath } from './file-error.ts'
import { replaceContent } from './replace-content.ts'
import { undefinedIfMissing } from './told-text.ts'

type RulesFsOptions = {
  layout: Layout
  /** Called with each message of the rules. */
  onRefusal: (note: string) => void
  /** How many folders the call has listed. The agent is only told what to ask for at the first one. */
  listings: { count: number }
  /** The largest size, in bytes, for reading a whole file. */
  readLimit: number
}

type Encoding = Parameters<ShellFileSystem['readFile']>[1]
type Content = Parameters<ShellFileSystem['writeFile']>[1]
type DirentEntry = Awaited<ReturnType<NonNullable<ShellFileSystem['readdirWithFileTypes']>>>[number]
type Look = 'look'

export const NOWHERE = '/dev/null'
type Judged = { shown: string; op: FolderOperation | Look; options?: RefusalOptions }
type Written = { bytes: Uint8Array; given: string; how: 'append' | 'replace'; wrote: ((isWritten?: boolean) => void) | undefined }

/**
 * The disk within the chat's rules. Each call is judged by the path as written and by every place that its links lead to. It then works on
 * exactly that place, even if something is swapped meanwhile. What it is about to change is noted there, so that it can be undone.
 */
export class RulesFs implements ShellFileSystem {
  readonly #options: RulesFsOptions

  constructor(options: RulesFsOptions) {
    this.#options = options
  }

  async readFile(given: string, options?: Encoding): Promise<string> {
    const encoding = (typeof options === 'string' ? options : options?.encoding) ?? 'utf8'
    return (await this.#read(given)).toString(encoding)
  }

  async readFileBytes(given: string): Promise<ByteString> {
    // The same result as the interpreter's own function. Importing that would load the whole interpreter with the app.
    return (await this.#read(given)).toString('latin1') as unknown as ByteString
  }

  async readFileBuffer(given: string): Promise<Uint8Array> {
    return this.#read(given)
  }

  #read(given: string): Promise<Buffer> {
    return this.#at(given, 'open', { op: 'read' }, true, async (place) => {
      const handle = await openPlace(place, constants.O_RDONLY)
      try {
        const stats = await handle.stat()
        if (stats.isDirectory()) throw fileError('EISDIR', 'read', given)
        // A device may be a whole disk, and reading it would get past every rule about its files.
        if (!stats.isFile()) return await readDevice(handle, place.real, given)
        return await readWhole(handle, stats.size, this.#options.readLimit, given)
      } finally {
        await handle.close()
      }
    })
  }

  /** Opens a file of any size. The caller closes it. */
  openFile(given: string): Promise<JudgedFile> {
    return this.#at(given, 'open', { op: 'read' }, true, openFileAt)
  }

  async writeFile(given: string, content: Content, options?: Encoding): Promise<void> {
    await this.#write(given, bytesOf(content, options), 'replace')
  }

  async appendFile(given: string, content: Content, options?: Encoding): Promise<void> {
    await this.#write(given, bytesOf(content, options), 'append')
  }

  async #write(given: string, bytes: Uint8Array, how: 'replace' | 'append'): Promise<void> {
    // On every system, scripts discard output by writing to this name.
    if (normalizePath(given) === NOWHERE) return
    await this.#at(given, 'open', { op: 'write' }, true, async (place) => {
      await this.#writeAt(place, { bytes, given, how, wrote: await ownChanges()?.writes(place) })
    })
  }

  async #writeAt(place: Place, { bytes, given, how, wrote }: Written): Promise<void> {
    const flags = constants.O_WRONLY | constants.O_CREAT | (how === 'append' ? constants.O_APPEND : 0)
    const handle = await openPlace(place, flags, 0o666)
    try {
      const stats = await handle.stat()
      if (!stats.isFile()) throw fileError('EACCES', 'open', given)
      // The file may have other names in folders that the agent can't change. So this name gets a separate copy.
      if (stats.nlink > 1) return await replaceLinked(place, stats, how === 'append' ? await this.#withOld(given, bytes) : bytes)
      if (how === 'append') return await handle.writeFile(bytes)
      await replaceContent(handle, stats.size, bytes).catch(async (error: unknown) => {
        if (!place.found && !stats.size) await removeEmpty(place, handle)
        throw error
      })
    } finally {
      await handle.close()
      wrote?.()
    }
  }

  async replaceFile(given: string, content: string, read: Uint8Array): Promise<boolean> {
    if (normalizePath(given) === NOWHERE) return true
    const bytes = Buffer.from(content)
    return this.#at(given, 'open', { op: 'write' }, true, async (place) => {
      const wrote = await ownChanges()?.writes(place)
      const isReplaced = await replacedAt(place, bytes, { isAsRead: holds(read), onReplaced: wrote })
      // One more look, as late as possible.
      if (isReplaced === false || (isReplaced === undefined && !isStill(place, holds(read)))) {
        wrote?.(false)
        return false
      }
      if (!isReplaced) await this.#writeAt(place, { bytes, given, how: 'replace', wrote })
      return true
    })
  }

  async #withOld(given: string, bytes: Uint8Array) {
    return Buffer.concat([await this.#read(given), bytes])
  }

  async exists(given: string): Promise<boolean> {
    try {
      await this.stat(given)
      return true
    } catch {
      // Nothing is there, or nothing that the agent may know about.
      return false
    }
  }

  stat(given: string): Promise<FsStat> {
    return this.#at(given, 'stat', { op: 'look' }, true, async ({ at, found }) => statOf(found ?? (await lstat(at))))
  }

  lstat(given: string): Promise<FsStat> {
    return this.#at(given, 'lstat', { op: 'look' }, false, async ({ at }) => statOf(await lstat(at)))
  }

  async readdir(given: string): Promise<string[]> {
    return (await this.#list(given)).map(({ name }) => name)
  }

  async readdirWithFileTypes(given: string): Promise<DirentEntry[]> {
    return (await this.#list(given)).map((entry) => ({
      name: entry.name,
      isFile: entry.isFile(),
      isDirectory: entry.isDirectory(),
      isSymbolicLink: entry.isSymbolicLink(),
    }))
  }

  async #list(given: string): Promise<Dirent[]> {
    const { listings } = this.#options
    const options = { isDirectory: true, asks: listings.count === 0 }
    const entries = await this.#at(given, 'scandir', { op: 'list', options }, true, async (place) => {
      using folder = holdChild(place)
      return (await readdir(folder, { withFileTypes: true })).toSorted((one, other) => (one.name < other.name ? -1 : 1))
    })
    listings.count++
    return entries
  }

  readlink(given: string): Promise<string> {
    return this.#at(given, 'readlink', { op: 'look' }, false, async ({ at }) => shellPath(await readlink(at)))
  }

  realpath(given: string): Promise<string> {
    return this.#at(given, 'realpath', { op: 'look' }, true, async ({ at, real }) => {
      await lstat(at)
      return this.#spelled(real)
    })
  }

  async mkdir(given: string, { recursive = false }: MkdirOptions = {}): Promise<void> {
    if (recursive) {
      const found = await this.#lookAt(given)
      if (found?.isDirectory) return
      if (found) throw fileError('EEXIST', 'mkdir', given)
      const parent = path.posix.dirname(normalizePath(given))
      if (parent !== normalizePath(given) && !(await this.#lookAt(parent))) await this.mkdir(parent, { recursive })
    }
    await this.#at(given, 'mkdir', { op: 'write' }, false, async (place) => {
      await ownChanges()?.makes(place)
      await mkdir(place.at).catch((error: unknown) => {
        if (!recursive || codeOf(error) !== 'EEXIST') throw error
      })
    })
  }

  /** What is at a path. Doesn't report a refusal, because the call that follows will meet it again. */
  async #lookAt(given: string): Promise<FsStat | undefined> {
    try {
      return await this.stat(given)
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined
      throw error
    }
  }

  async createExclusive(given: string, { directory, mode }: { mode: number; directory?: boolean }): Promise<void> {
    await this.#at(given, 'open', { op: 'write' }, false, async (place) => {
      const { at } = place
      await ownChanges()?.makes(place)
      if (directory) await mkdir(at, { mode })
      else await (await open(at, constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY | NO_FOLLOW, mode)).close()
    })
  }

  async rm(given: string, { force = false, recursive = false }: RmOptions = {}): Promise<void> {
    try {
      const hostPath = hostPathIn(this.#options.layout, given)
      const isOwn = recursive && isMadeBy(this.#options.layout, hostPath, hostPath)
      await this.#at(given, 'rm', { op: isOwn ? 'read' : 'write' }, false, (place) => this.#remove(place, recursive))
    } catch (error) {
      if (!force || codeOf(error) !== 'ENOENT') throw error
    }
  }

  async #remove(place: Place, recursive: boolean, isInOwn = false): Promise<void> {
    // The rule that protects repositories doesn't count for those of the chat, if they are removed as a whole.
    const isOwn = isInOwn || (recursive && isMadeBy(this.#options.layout, place.real, place.at))
    if (!isInOwn) this.#judge(isOwn ? path.dirname(place.real) : place.real, { shown: this.#spelled(place.real), op: 'write' })
    const stats = await lstat(place.at)
    if (stats.isSymbolicLink()) this.#judgeHeld(place.real)
    if (stats.isDirectory() && recursive)
      await inside(place, (folder, names) => eachOf(names, (name) => this.#remove(placeInHeldFolder(folder, name), true, isOwn)))
    await ownChanges()?.removes(place)
    await (stats.isDirectory() ? rmdir(place.at) : unlink(place.at))
  }

  async cp(from: string, to: string, { recursive = false }: CpOptions = {}): Promise<void> {
    await this.#at(from, 'cp', { op: 'read' }, !recursive, (source) =>
      this.#at(to, 'cp', { op: 'write' }, true, async (place) => {
        if (isAtOrIn(source.real, place.real)) throw fileError('EINVAL', 'cp', from)
        await this.#copy(source, place, recursive)
      }),
    )
  }

  async #copy(source: Place, target: Place, recursive: boolean): Promise<void> {
    this.#judge(source.real, { shown: this.#spelled(source.real), op: 'read' })
    this.#judge(target.real, { shown: this.#spelled(target.real), op: 'write' })
    const stats = await lstat(source.at)
    if (stats.isSymbolicLink()) {
      this.#judgeLink(target.real)
      await ownChanges()?.removes(target)
      await unlink(target.at).catch(undefinedIfMissing)
      await ownChanges()?.makes(target)
      return symlink(await readlink(source.at), target.at)
    }
    if (!stats.isDirectory()) {
      const wrote = await ownChanges()?.writes(target)
      return copyFile(source, target, stats).finally(wrote)
    }
    if (!recursive) throw fileError('EISDIR', 'cp', this.#spelled(source.real))
    await ownChanges()?.makes(target)
    await mkdir(target.at, { mode: stats.mode }).catch((error: unknown) => {
      if (codeOf(error) !== 'EEXIST') throw error
    })
    await inside(source, (from, names) =>
      inside(target, (to) => eachOf(names, (name) => this.#copy(placeInHeldFolder(from, name), placeInHeldFolder(to, name), true))),
    )
  }

  async mv(from: string, to: string): Promise<void> {
    await this.#at(from, 'rename', { op: 'write' }, false, (source) =>
      this.#at(to, 'rename', { op: 'write' }, false, async (place) => {
        // A thing that may be read but not changed can't be moved out of its rules, and neither can anything in a moved folder.
        this.#judge(source.real, { shown: from, op: 'read' })
        this.#judgeEntry(place.real)
        await this.#judgeBelow(source, source.real)
        await this.#judgeBelow(source, place.real)
        try {
          await ownChanges()?.moves(source, place)
          await rename(source.at, place.at)
        } catch (error) {
          if (codeOf(error) !== 'EXDEV') throw error
          await this.#copy(source, place, true)
          await this.#remove(source, true)
        }
      }),
    )
  }

  /** Refuses to move a folder if something in it has its own rule, at the old or the new place. */
  async #judgeBelow(source: Place, from: string) {
    for (const { at, place } of heldBelow(this.#options.layout.rules, from)) {
      if (await mayHold(source.at, hostPathWithin(from, at))) this.#judge(place, { shown: this.#spelled(place), op: 'write' })
    }
  }

  async chmod(given: string, mode: number): Promise<void> {
    await this.#at(given, 'chmod', { op: 'write' }, true, async (place) => {
      await ownChanges()?.permits(place)
      // Removes special bits, so that a file made by the agent can't give anyone else's rights to a program.
      await onFile(place, (handle) => handle.chmod(mode & 0o777))
    })
  }

  async utimes(given: string, accessed: Date, modified: Date): Promise<void> {
    await this.#at(given, 'utimes', { op: 'write' }, true, async (place) => {
      await onFile(place, (handle) => handle.utimes(accessed, modified))
    })
  }

  async symlink(target: string, linkPath: string): Promise<void> {
    await this.#at(linkPath, 'symlink', { op: 'write' }, false, async (place) => {
      this.#judgeLink(place.real)
      await ownChanges()?.makes(place)
      await symlink(hostPathOf(target), place.at)
    })
  }

  async link(existing: string, newPath: string): Promise<void> {
    // A second name opens the file under the rules of its own folder, so changing it must be allowed at both.
    await this.#at(existing, 'link', { op: 'write' }, true, (source) =>
      this.#at(newPath, 'link', { op: 'write' }, false, async (place) => {
        this.#judge(source.real, { shown: existing, op: 'read' })
        this.#judgeEntry(place.real)
        await ownChanges()?.makes(place, source)
        await link(source.at, place.at)
      }),
    )
  }

  resolvePath(base: string, given: string): string {
    return normalizePath(given.startsWith('/') ? given : `${base}/${given}`)
  }

  getAllPaths(): string[] {
    return []
  }

  async #at<Answer>(
    given: string,
    operation: string,
    judged: Omit<Judged, 'shown'>,
    follow: boolean,
    work: (place: Place) => Promise<Answer>,
  ) {
    const { layout } = this.#options
    if (given.includes('\0')) throw fileError('ENOENT', operation, given)
    if (given.length > MAX_PATH_LENGTH) throw fileError('ENAMETOOLONG', operation, `${startOfText(given, 200)}…`)
    const held = resolveHostPath(layout, given)
    const hostPath = hostPathIn(layout, given)
    if (held?.mount.readOnly && judged.op === 'write') throw fileError('EROFS', operation, given)
    const judge = (real: string) => this.#judge(real, { ...judged, shown: given })
    judge(hostPath)
    const silent = silentPlaceOn(hostPath)
    if (silent !== undefined) {
      judge(silent)
      throw fileError('ETIMEDOUT', operation, given)
    }
    const looked = followLook(layout, hostPath)
    try {
      const following = { follow, judge: (real: string) => (real === hostPath ? undefined : judge(real)) }
      return await atPlace(hostPath, { ...following, meant: linkTargetMapper(layout) }, work)
    } catch (error) {
      throw withShownPath(error, operation, given)
    } finally {
      looked?.()
    }
  }

  #spelled(hostPath: string) {
    return shellPathIn(this.#options.layout, hostPath)
  }

  #judge(hostPath: string, { op, options, shown }: Judged) {
    const { layout, onRefusal } = this.#options
    if (op === 'look' ? mayLookAt(layout, hostPath) : isOpen(reachOf(layout.rules, hostPath, op))) return
    const note = pathRefusal(layout, shellPath(hostPath), op === 'look' ? 'read' : op, options)
    if (note === undefined) return
    onRefusal(note)
    throw fileError('EACCES', 'open', shown)
  }

  /**
   * A link, or a folder moved into place, changes what a path stands for. So the agent must be allowed to change the folder around it too.
   * Access to one folder doesn't include replacing it with another.
   */
  #judgeEntry(real: string) {
    this.#judge(path.dirname(real), { shown: this.#spelled(real), op: 'write', options: { isDirectory: true } })
  }

  #judgeLink(real: string) {
    this.#judgeEntry(real)
    this.#judgeHeld(real)
  }

  /**
   * The target of a link can later contain anything, and the rules find closed places through links. So links can't be created or removed
   * where a place below has its own rule.
   */
  #judgeHeld(link: string) {
    for (const { place } of heldBelow(this.#options.layout.rules, link)) this.#judge(place, { shown: this.#spelled(place), op: 'write' })
  }
}

/** macOS may ask the person before it lets the app look, and the look blocks until then. The chat has to say what it is waiting for. */
function followLook({ rules: { asker, home } }: Layout, hostPath: string): (() => void) | undefined {
  if (process.platform !== 'darwin' || !asker) return undefined
  const root = macosGuardedRoot(hostPath, { home, platform: process.platform })
  return root === undefined ? undefined : watchForMacosAsking(asker, root)
}

/** On Windows, a path without a rule is open only inside mounts. The refusal says so. */
const isOpen = ({ level, rule }: Reach) => level === 'allow' && (process.platform !== 'win32' || rule !== undefined)

/** An entry's name, kind and size are a part of its folder's listing. */
function mayLookAt({ rules }: Layout, hostPath: string) {
  const may = (place: string, op: FolderOperation) => reachOf(rules, place, op).level === 'allow'
  return may(hostPath, 'read') || may(hostPath, 'list') || may(path.dirname(hostPath), 'list')
}

async function inside<Answer>(place: Place, work: (folder: JudgedFolder, names: string[]) => Promise<Answer>): Promise<Answer> {
  using folder = holdChild(place)
  return await work(folder, await readdir(folder))
}

/** Whether a path below an entry exists, or could exist through a link on the way. */
async function mayHold(entry: string, below: string | null): Promise<boolean> {
  let at = entry
  for (const name of below?.split('/') ?? []) {
    at = path.join(at, name)
    try {
      if ((await lstat(at)).isSymbolicLink()) return true
    } catch (error) {
      return codeOf(error) !== 'ENOENT' && codeOf(error) !== 'ENOTDIR'
    }
  }
  return true
}

async function eachOf(names: string[], work: (name: string) => Promise<void>) {
  for (const name of names) await work(name)
}

/** Works through an open file, so that a link put in its place meanwhile isn't followed. */
async function onFile(place: Place, work: (handle: FileHandle) => Promise<void>) {
  const handle = await openPlace(place, constants.O_RDONLY)
  try {
    await work(handle)
  } finally {
    await handle.close()
  }
}

async function copyFile(source: Place, target: Place, { mode }: Stats) {
  const from = await openPlace(source, constants.O_RDONLY)
  try {
    const stats = await from.stat()
    if (!stats.isFile()) throw fileError('EACCES', 'cp', shellPath(source.real))
    const to = await openPlace(target, constants.O_WRONLY | constants.O_CREAT, mode & 0o777)
    try {
      const there = await to.stat()
      if (!there.isFile()) throw fileError('EACCES', 'cp', shellPath(target.real))
      if (there.ino === stats.ino && there.dev === stats.dev) throw fileError('EINVAL', 'cp', shellPath(source.real))
      if (there.nlink > 1) return await replaceLinked(target, there, from)
      await to.truncate(0)
      await pour(from, to)
    } finally {
      await to.close()
    }
  } finally {
    await from.close()
  }
}

async function pour(from: FileHandle, to: FileHandle) {
  const chunk = Buffer.allocUnsafe(COPY_CHUNK_BYTES)
  for (let read = await from.read(chunk, 0, chunk.length, null); read.bytesRead > 0; read = await from.read(chunk, 0, chunk.length, null))
    await to.writeFile(chunk.subarray(0, read.bytesRead))
}
const COPY_CHUNK_BYTES = 1024 * 1024

/** Why a file is written in place, in spite of the risk: it is open elsewhere, its folder is closed, or there is no room for a second one. */
const IN_PLACE = new Set(['EACCES', 'EBUSY', 'EDQUOT', 'ENOSPC', 'EPERM', 'EROFS'])

/** Puts a new file in the old one's place. Returns nothing if the file has to be written in place. */
async function replacedAt(place: Place, next: Uint8Array, noted: Pick<Parameters<typeof replaceRead>[2], 'isAsRead' | 'onReplaced'>) {
  const { found } = place
  if (!found?.isFile() || found.nlink > 1 || found.uid !== process.getuid?.() || !reachesSystem()) return undefined
  // Replacing a file would get around its write protection.
  await access(place.at, constants.W_OK)
  // Special bits could give somebody else's rights to a program that the agent has written.
  const like = { gid: found.gid, mode: found.mode & 0o777, uid: found.uid }
  try {
    // Flushing first would take so long that a program which saves often is always faster.
    const isReplaced = await replaceRead(place, next, { ...noted, flush: false, like })
    if (isReplaced) await onFile(place, (handle) => handle.sync()).catch(undefinedIfMissing)
    return isReplaced
  } catch (error) {
    if (IN_PLACE.has(codeOf(error) ?? '')) return undefined
    throw error
  }
}

/** Removes the empty file left by a full disk, unless somebody else has written to it by now. */
async function removeEmpty({ at, folder, name }: Place, handle: FileHandle) {
  try {
    await folder.confirm(name, handle)
    if (!(await handle.stat()).size) await unlink(at)
  } catch {
    // It is gone, or something else is there.
  }
}

/** If a file has several names, replaces it with a new file at one of them. */
async function replaceLinked({ at, folder, name }: Place, { mode }: Stats, content: Uint8Array | FileHandle) {
  const temporary = folder.at(`.~${name.slice(0, 100)}.${process.pid}.${Date.now()}.tmp`)
  const handle = await open(temporary, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, mode & 0o777)
  try {
    await (content instanceof Uint8Array ? handle.writeFile(content) : pour(content, handle)).finally(() => handle.close())
    await rename(temporary, at)
  } catch (error) {
    await unlink(temporary).catch(undefinedIfMissing)
    throw error
  }
}

/** How much to read from an endless device for a command that wants all of it. */
const DEVICE_BYTES = 64 * 1024
const READABLE_DEVICES = [NOWHERE, '/dev/zero', '/dev/random', '/dev/urandom']

async function readDevice(handle: FileHandle, real: string, given: string) {
  if (!READABLE_DEVICES.includes(real)) throw fileError('EACCES', 'open', given)
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(DEVICE_BYTES), 0, DEVICE_BYTES, null)
  return buffer.subarray(0, bytesRead)
}

/** Reads to the real end. The size may be wrong: the file grows, or reports none. */
async function readWhole(handle: FileHandle, size: number, limit: number, given: string) {
  if (size > limit) throw fileError('EFBIG', 'read', given)
  const chunks: Buffer[] = []
  for (let total = 0; ;) {
    const room = Buffer.allocUnsafe(Math.max(size - total, 0) + 4096)
    const { bytesRead } = await handle.read(room, 0, room.length, null)
    if (bytesRead === 0) break
    total += bytesRead
    if (total > limit) throw fileError('EFBIG', 'read', given)
    chunks.push(room.subarray(0, bytesRead))
    if (total === size) break
  }
  return chunks.length === 1 && chunks[0] ? chunks[0] : Buffer.concat(chunks)
}

function bytesOf(content: Content, options: Encoding): Uint8Array {
  if (typeof content !== 'string') return content
  return Buffer.from(content, (typeof options === 'string' ? options : options?.encoding) ?? 'utf8')
}

const statOf = (stats: Stats): FsStat => ({
  isFile: stats.isFile(),
  isDirectory: stats.isDirectory(),
  isSymbolicLink: stats.isSymbolicLink(),
  mode: stats.mode,
  size: stats.size,
  mtime: stats.mtime,
  dev: stats.dev,
  ino: stats.ino,
})
