import { readFileSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

/** Something mounted into the computer's folders: a disk, a stick, a network share, or a file system that the computer itself makes up. */
export type Mount = {
  /** The folder in which it appears. */
  at: string
  /** Such as "ext4" or "cifs". */
  type: string
  /** Such as "/dev/sdb1" or "//server/share". */
  source: string
  /** Equal for all places in which the same disk appears. */
  disk: string
}

/** The table as last read. */
let known: { table: string; all: readonly Mount[] } = { table: '', all: [] }

/**
 * Everything that is mounted, in the order of its paths: the same array for as long as nothing changes. Reads only the system's own table,
 * never a disk, so this can be asked at any time. Other systems than Linux have no such table: they show their disks in `/Volumes` or by
 * letter.
 */
export function mounts(): readonly Mount[] {
  if (process.platform !== 'linux') return known.all
  const table = readFileSync('/proc/self/mountinfo', 'utf8')
  if (table === known.table) return known.all
  known = { table, all: mountsIn(table) }
  for (const mount of known.all) seen.set(mount.at, mount)
  return known.all
}

/** What was mounted whenever the table was read, by its path. */
const seen = new Map<string, Mount>()

/** What was mounted earlier and is gone, such as an unplugged stick. Where it was, an empty folder may be left. */
export function awayMounts(): Mount[] {
  const now = new Set(mounts().map(({ at }) => at))
  return Array.from(seen.values()).filter(({ at }) => !now.has(at))
}

/** Parses the lines of a mount table, as `proc_pid_mountinfo(5)` describes them. */
export function mountsIn(table: string): Mount[] {
  const found = table.split('\n').flatMap((line): [string, Mount][] => {
    const [own, more] = line.split(' - ')
    const [, , disk, , at] = own.split(' ')
    const [type, source] = more?.split(' ') ?? []
    return at && type ? [[unescaped(at), { at: unescaped(at), type, source: unescaped(source ?? ''), disk }]] : []
  })
  // What was mounted last hides what was there before.
  return [...new Map(found).values()].toSorted((one, other) => (one.at < other.at ? -1 : 1))
}

/** Spaces and the like are written as their octal codes. */
const unescaped = (field: string) => field.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 8)))

/** The mount that holds a path. Links on the way have to be followed first. */
export const mountOf = (real: string, all: readonly Mount[] = mounts()): Mount | undefined =>
  all.filter(({ at }) => isAtOrIn(at, real)).toSorted((one, other) => other.at.length - one.at.length)[0]

/** Throws if a disk is mounted at a path or below it. Call this before a thing is deleted or moved with everything in it. */
export function refuseMounted(real: string): void {
  const mount = mounts().find(({ at }) => isAtOrIn(real, at))
  if (mount) throw new Error(`the disk “${path.basename(mount.at)}” is mounted in it`)
}
