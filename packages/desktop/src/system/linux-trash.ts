import { constants } from 'node:fs'
import { access, lstat, mkdir, realpath, rename, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { NoTrashError } from '@tesselwick/shared/no-trash.ts'
import { isThereForSure } from '@tesselwick/shared/processes/is-there.ts'
import { halfSentenceOf, isOutOfRoom } from '@tesselwick/shared/system-errors.ts'

// The trash of Linux desktops, as freedesktop.org defines it: a folder in the person's home for files on the same disk, and one at the top
// of every other disk. Files are only ever renamed into it. Copying to another disk would change them, and could lose half of them on the
// way.

type TrashPlace = {
  /** The folder for the person's own data: `XDG_DATA_HOME`, or `.local/share` in the home folder. */
  dataHome: string
  userId: number
}

/** The numbers last given to things of the same name. Somebody may clear thousands of `Thumbs.db` away at once. */
const lastNumbers = new Map<string, number>()

/**
 * Moves a file, folder or link to the trash, and returns its new path. If the path leads through a link, the record names the folder's real
 * path. Throws a `NoTrashError` if there is no trash for it.
 */
export async function moveToLinuxTrash(given: string, place: TrashPlace): Promise<string> {
  const from = path.resolve(given)
  const { dev } = await lstat(from)
  // A link in the path may lead to another disk, whose top is above the real folder.
  const folder = await realpath(path.dirname(from))
  const trash = await trashFor(folder, dev, place)
  const [files, info] = [path.join(trash.folder, 'files'), path.join(trash.folder, 'info')]
  for (const folder of [files, info]) await openTrash(folder)
  const noted = path.join(trash.top ? path.relative(trash.top, folder) : folder, path.basename(from))
  const record = ['[Trash Info]', `Path=${written(noted)}`, `DeletionDate=${now()}`, '']
  const wanted = path.join(files, path.basename(from))
  for (let number = 1; ; number = Math.max(number, lastNumbers.get(wanted) ?? 1) + 1) {
    const name = numbered(path.basename(from), number)
    if (number > 1) lastNumbers.set(wanted, number)
    const [to, recordFile] = [path.join(files, name), path.join(info, `${name}.trashinfo`)]
    try {
      // Whoever creates the record first has the name.
      await writeFile(recordFile, record.join('\n'), { flag: 'wx', mode: 0o600 })
    } catch (error) {
      if (codeOf(error) === 'EEXIST') continue
      // On a full disk, the record exists but is empty.
      await rm(recordFile, { force: true })
      throw isOutOfRoom(error) ? noRoom(error) : error
    }
    try {
      // A program that lost its record has left a file there.
      if (await isThereForSure(to)) {
        await rm(recordFile)
        continue
      }
      await rename(from, to)
      return to
    } catch (error) {
      await rm(recordFile, { force: true })
      if (codeOf(error) === 'EXDEV') throw new NoTrashError('the disk it is on has no trash')
      throw isOutOfRoom(error) ? noRoom(error) : error
    }
  }
}

/**
 * Creates a folder of the trash, or makes sure that it can be written to. An error here must not look as if the file itself couldn't be
 * moved.
 */
async function openTrash(folder: string) {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await access(folder, constants.W_OK | constants.X_OK)
  } catch (error) {
    if (isOutOfRoom(error)) throw noRoom(error)
    const isClosed = codeOf(error) === 'EACCES' || codeOf(error) === 'EPERM'
    throw isClosed ? new NoTrashError(`your trash, ${path.dirname(folder)}, is closed to you`) : error
  }
}

const STICKY = 0o1000

/** Returns the trash folder for the disk that a folder is on, and the disk's top if the trash is there. */
async function trashFor(at: string, dev: number, { dataHome, userId }: TrashPlace): Promise<{ folder: string; top?: string }> {
  const home = path.join(dataHome, 'Trash')
  if ((await diskOf(home)) === dev) return { folder: home }
  let top = at
  while (path.dirname(top) !== top && (await stat(path.dirname(top))).dev === dev) top = path.dirname(top)
  // Use the shared trash folder if whoever set up the disk has created one. It must be a real folder in which nobody can touch another
  // person's files.
  const shared = await lstat(path.join(top, '.Trash')).catch(() => undefined)
  if (shared?.isDirectory() && shared.mode & STICKY) {
    const folder = path.join(top, '.Trash', String(userId))
    if (await isOwn(folder, userId)) return { folder, top }
  }
  const folder = path.join(top, `.Trash-${userId}`)
  if (!(await isOwn(folder, userId))) throw new NoTrashError('the disk it is on has no trash')
  return { folder, top }
}

/** Returns the disk that a folder is on, or would be created on. */
const diskOf = async (folder: string): Promise<number> =>
  stat(folder).then(
    ({ dev }) => dev,
    () => diskOf(path.dirname(folder)),
  )

/** Whether the account has this folder to itself, or can create it. A link doesn't count, since it could lead anywhere. */
async function isOwn(folder: string, userId: number): Promise<boolean> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const found = await lstat(folder)
    await access(folder, constants.W_OK)
    // On a disk without accounts, all files appear to belong to the same one.
    return found.isDirectory() && (found.uid === userId || found.uid === (await stat(path.dirname(folder))).uid)
  } catch (error) {
    if (isOutOfRoom(error)) throw noRoom(error)
    // The disk is read-only, or its top belongs to another account.
    return false
  }
}

/** The longest file name that file systems allow, less ".trashinfo" and a number. */
const MAX_NAME_BYTES = 230

function numbered(name: string, number: number): string {
  const { ext, name: stem } = path.parse(name)
  if (Buffer.byteLength(name) > MAX_NAME_BYTES) return `${Array.from(stem).slice(0, 50).join('')}.${number}`
  return number === 1 ? name : `${stem}.${number}${ext}`
}

/** Escapes a path as in an address. */
const written = (file: string) => file.split('/').map(encodeURIComponent).join('/')

function now(): string {
  const date = new Date()
  const local = new Date(date.getTime() - date.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 19)
}

const noRoom = (cause: unknown) => new NoTrashError(halfSentenceOf('full'), { cause })
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
