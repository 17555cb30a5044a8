import { writeFile } from 'node:fs/promises'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import path from 'node:path'
import { canonicalizeThroughMissing, pathModuleFor } from '../../../permissions/places/host-paths.ts'
import { decodedSegment } from '../../../../src/shared/screens/address.ts'

// What each system's trash records about the things in it. The system writes these records and the app reads them. The app removes a record
// only when it restores the thing.

/** Where a thing in the trash came from, and when it was deleted, in milliseconds. */
type TrashRecord = { from: string; deletedAt: number }

/** The file that describes a thing in the trash; undefined where the system keeps no such files. */
export function recordOf(trashed: string, platform: NodeJS.Platform): string | undefined {
  if (platform === 'darwin') return undefined
  const { basename, dirname, join } = pathModuleFor(platform)
  const [folder, name] = [dirname(trashed), basename(trashed)]
  if (platform === 'win32') return name.startsWith('$R') ? join(folder, `$I${name.slice(2)}`) : undefined
  return basename(folder) === 'files' ? join(dirname(folder), 'info', `${name}.trashinfo`) : undefined
}

/** The thing that a record describes; undefined for other files. */
export function trashedOf(record: string, platform: NodeJS.Platform): string | undefined {
  const { basename, dirname, join } = pathModuleFor(platform)
  const name = basename(record)
  if (platform === 'win32') return name.startsWith('$I') ? join(dirname(record), `$R${name.slice(2)}`) : undefined
  return name.endsWith('.trashinfo') ? join(dirname(dirname(record)), 'files', name.slice(0, -'.trashinfo'.length)) : undefined
}

/** The top of the disk whose trash holds a thing: the folder of `.Trash-1000`, or of `.Trash` with its folder for each account. */
function topOfTrash(trashed: string): string {
  const trash = path.posix.dirname(path.posix.dirname(trashed))
  const above = path.posix.dirname(trash)
  return path.posix.basename(above) === '.Trash' ? path.posix.dirname(above) : above
}

/** Reads a record of a Linux desktop. Returns undefined if it doesn't say where its thing came from. */
export function trashInfo(text: string, trashed: string): TrashRecord | undefined {
  const lines = text.split(/\r?\n/)
  const valueOf = (key: string) => lines.find((line) => line.startsWith(key))?.slice(key.length)
  const escaped = valueOf('Path=')
  if (!escaped) return undefined
  const written = decodedSegment(escaped)
  // Without a zone, a date with a time of day is read as local time.
  const deletedAt = Date.parse(valueOf('DeletionDate=') ?? '') || 0
  return { from: path.posix.isAbsolute(written) ? written : path.posix.join(topOfTrash(trashed), written), deletedAt }
}

/** Names the place from which a thing came that was put into the trash from elsewhere. Only a Linux desktop can be told. */
export async function writeOrigin(trashed: string, from: string): Promise<void> {
  const record = recordOf(trashed, 'linux')
  const text = record && (await readWhole(record)).toString()
  if (text)
    await writeFile(
      record,
      text.replace(/^Path=.*$/m, () => `Path=${from.split('/').map(encodeURIComponent).join('/')}`),
    )
}

const WINDOWS_EPOCH_MS = 11_644_473_600_000
const FIRST_VERSION_PATH_AT = 24
const SECOND_VERSION_PATH_AT = 28

/** Reads a record of the Recycle Bin: version, size, time of deletion and path. Since Windows 10, the path's length comes before it. */
export function recycleBinInfo(bytes: Buffer): TrashRecord | undefined {
  if (bytes.length <= SECOND_VERSION_PATH_AT) return undefined
  const deletedAt = Number(bytes.readBigInt64LE(16) / 10_000n) - WINDOWS_EPOCH_MS
  const start = bytes.readBigInt64LE(0) === 1n ? FIRST_VERSION_PATH_AT : SECOND_VERSION_PATH_AT
  const [from] = bytes.toString('utf16le', start).split('\0')
  return from ? { from, deletedAt } : undefined
}

/** What the trash records about a thing in it. */
export async function trashRecordOf(trashed: string, platform: NodeJS.Platform): Promise<TrashRecord | undefined> {
  const record = recordOf(trashed, platform)
  const bytes = record && (await readWhole(record).catch(() => undefined))
  if (!bytes) return undefined
  return platform === 'win32' ? recycleBinInfo(bytes) : trashInfo(bytes.toString(), trashed)
}

/**
 * Whether two paths name one place, even if only one of them was written with its links followed. The folder may be gone since, or have
 * another name.
 */
export function isSameWrittenPlace(one: string, other: string, platform: NodeJS.Platform): boolean {
  const paths = pathModuleFor(platform)
  const key = (at: string) => (platform === 'linux' ? paths.resolve(at) : paths.resolve(at).normalize('NFC').toLowerCase())
  if (key(one) === key(other)) return true
  if (key(paths.basename(one)) !== key(paths.basename(other))) return false
  const [folder, otherFolder] = [one, other].map((at) => canonicalizeThroughMissing(paths.dirname(at)))
  return folder !== null && folder === otherFolder
}
