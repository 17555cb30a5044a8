import { readFile, realpath } from 'node:fs/promises'
import path from 'node:path'

// What each system's trash notes of the things in it. The system writes these records, and the app reads them; it removes one only
// when it puts its thing back.

/** Where a thing in the trash came from, and when it was deleted, in milliseconds. */
type TrashRecord = { from: string; deletedAt: number }

const pathsOf = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix)

/** The file that describes a thing in the trash; nothing where the system keeps its own notes, or none. */
export function recordOf(trashed: string, platform: NodeJS.Platform): string | undefined {
  if (platform === 'darwin') return undefined
  const { basename, dirname, join } = pathsOf(platform)
  const [folder, name] = [dirname(trashed), basename(trashed)]
  if (platform === 'win32') return name.startsWith('$R') ? join(folder, `$I${name.slice(2)}`) : undefined
  return basename(folder) === 'files' ? join(dirname(folder), 'info', `${name}.trashinfo`) : undefined
}

/** The thing that a record describes; nothing for other files. */
export function trashedOf(record: string, platform: NodeJS.Platform): string | undefined {
  const { basename, dirname, join } = pathsOf(platform)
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

/** Reads a record of Linux desktops; nothing for one that does not say where its thing came from. */
export function trashInfo(text: string, trashed: string): TrashRecord | undefined {
  const lines = text.split(/\r?\n/)
  const valueOf = (key: string) => lines.find((line) => line.startsWith(key))?.slice(key.length)
  const escaped = valueOf('Path=')
  if (!escaped) return undefined
  const written = unescaped(escaped)
  // Without a zone, a date with a time of day is read as local time.
  const deletedAt = Date.parse(valueOf('DeletionDate=') ?? '') || 0
  return { from: path.posix.isAbsolute(written) ? written : path.posix.join(topOfTrash(trashed), written), deletedAt }
}

function unescaped(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Not UTF-8, or written as it was.
    return text
  }
}

const WINDOWS_EPOCH_MS = 11_644_473_600_000
const FIRST_VERSION_PATH_AT = 24
const SECOND_VERSION_PATH_AT = 28

/** Reads a record of the Recycle Bin: its version, the thing's size, when it was deleted, and the path, since Windows 10 after its length. */
export function recycleBinInfo(bytes: Buffer): TrashRecord | undefined {
  if (bytes.length <= SECOND_VERSION_PATH_AT) return undefined
  const deletedAt = Number(bytes.readBigInt64LE(16) / 10_000n) - WINDOWS_EPOCH_MS
  const start = bytes.readBigInt64LE(0) === 1n ? FIRST_VERSION_PATH_AT : SECOND_VERSION_PATH_AT
  const [from] = bytes.toString('utf16le', start).split('\0')
  return from ? { from, deletedAt } : undefined
}

/** What the trash says of a thing in it. */
export async function trashRecordOf(trashed: string, platform: NodeJS.Platform): Promise<TrashRecord | undefined> {
  const record = recordOf(trashed, platform)
  const bytes = record && (await readFile(record).catch(() => undefined))
  if (!bytes) return undefined
  return platform === 'win32' ? recycleBinInfo(bytes) : trashInfo(bytes.toString(), trashed)
}

/** Whether two paths name one place, also when one of them was written with the folder's links followed. */
export async function isSameWrittenPlace(one: string, other: string, platform: NodeJS.Platform): Promise<boolean> {
  const paths = pathsOf(platform)
  const key = (at: string) => (platform === 'linux' ? paths.resolve(at) : paths.resolve(at).normalize('NFC').toLowerCase())
  if (key(one) === key(other)) return true
  if (key(paths.basename(one)) !== key(paths.basename(other))) return false
  const [folder, otherFolder] = await Promise.all([one, other].map((at) => realpath(paths.dirname(at)).catch(() => undefined)))
  return folder !== undefined && folder === otherFolder
}
