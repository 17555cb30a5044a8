import { entriesAt } from '../../../permissions/places/host-paths.ts'
import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import type { FileIdentity } from '../../../base/files/identity.ts'
import { isSameWrittenPlace, trashedOf, trashRecordOf } from './trash-records.ts'

export type TrashAsked = {
  /** Where the thing was. */
  from: string
  identity: FileIdentity
  home: string
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  userId: number | null
  /** The number of the disk that a path is on. */
  diskOf?: (at: string) => Promise<number>
}

/** The trash folders where a thing may have landed, in the order in which to look. */
export async function trashFoldersFor(asked: TrashAsked): Promise<string[]> {
  const { environment, from, home, identity, platform, userId, diskOf = async (at) => (await lstat(at)).dev } = asked
  const isElsewhere = async (folder: string) => (await diskOf(folder).catch(() => undefined)) !== identity.dev
  if (platform === 'win32') {
    const bin = path.win32.join(path.win32.parse(from).root, '$Recycle.Bin')
    return (await namesIn(bin)).map((account) => path.win32.join(bin, account))
  }
  if (platform === 'darwin') {
    const own = [path.join(home, '.Trash'), path.join(home, 'Library/Mobile Documents/.Trash')]
    if (userId === null || !(await isElsewhere(home))) return own
    return [...own, ...(await namesIn('/Volumes')).map((volume) => path.join('/Volumes', volume, '.Trashes', String(userId)))]
  }
  const dataHome = environment.XDG_DATA_HOME || path.join(home, '.local/share')
  const own = path.join(dataHome, 'Trash/files')
  if (userId === null || !(await isElsewhere(dataHome))) return [own]
  const folder = path.dirname(from)
  const top = await topOfDisk(await realpath(folder).catch(() => folder), identity.dev, diskOf)
  return [own, path.join(top, '.Trash', String(userId), 'files'), path.join(top, `.Trash-${userId}`, 'files')]
}

/** The topmost folder above this one that is still on the same disk. */
async function topOfDisk(folder: string, disk: number, diskOf: (at: string) => Promise<number>): Promise<string> {
  const above = path.dirname(folder)
  if (above === folder || (await diskOf(above).catch(() => undefined)) !== disk) return folder
  return topOfDisk(above, disk, diskOf)
}

/** A thing in a trash folder that could be the one. `deletedAt` is null where the system doesn't say. */
type TrashCandidate = { at: string; deletedAt: number | null }

/** Starts with things of the same name: a trash may hold thousands, and checking each one takes time. */
export async function* candidatesIn(folder: string, from: string, platform: NodeJS.Platform): AsyncGenerator<TrashCandidate> {
  const paths = platform === 'win32' ? path.win32 : path.posix
  const stem = paths.parse(from).name
  // Of many things with the same name, the last one has the highest number, and is mostly the one.
  const lastFirst = (one: string, other: string) => other.length - one.length || (one < other ? 1 : -1)
  const likelyFirst = (names: string[]) => [
    ...names.filter((name) => name.startsWith(stem)).toSorted(lastFirst),
    ...names.filter((name) => !name.startsWith(stem)),
  ]
  if (platform === 'darwin') {
    for (const name of likelyFirst(await namesIn(folder))) yield { at: paths.join(folder, name), deletedAt: null }
    return
  }
  const records = platform === 'win32' ? folder : paths.join(paths.dirname(folder), 'info')
  for (const name of likelyFirst(await namesIn(records))) {
    const at = trashedOf(paths.join(records, name), platform)
    const record = at && (await trashRecordOf(at, platform))
    if (record && isSameWrittenPlace(record.from, from, platform)) yield { at, deletedAt: record.deletedAt }
  }
}

/** Empty for a folder that is missing or can't be read. */
const namesIn = async (folder: string) => (await entriesAt(folder)).map(({ name }) => name)
