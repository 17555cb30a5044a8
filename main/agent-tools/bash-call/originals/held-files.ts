import { closeSync, lstatSync, openSync, readdirSync, readSync, type Dirent, type Stats } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import { whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { MOST_KEPT, type OldContent } from '../../../shell/file-system/original-keeping-fs.ts'
import { isTheWork, SKIPPED } from '../touches/the-work.ts'
import { createBuildOutputCheck } from './build-output.ts'
import { createGitCheck } from '../../../base/files/git-index.ts'
import { createLargeFiles, type LargeFile } from './large-files.ts'

// Remembers what files held before a command ran, and tells Undo and the call's list of files what became of them. It runs in a thread of its
// own, where reading files one by one is fastest and a disk that doesn't answer blocks nobody else.

/** On a slow disk, only what can be read in this time is kept, after looking at the files for as long at most. */
const READ_WITHIN_MS = 2000
/** How many commands' files are remembered. The next command mostly works in the same folder, so only changed files are read again. */
const REMEMBERED = 4

/** `changedAt` also moves when a program sets back a file's modification time. `id` stays with a file when it is moved. */
type SeenFile = { changedAt: number; id: string; mode: number; size: number; writtenAt: number }
/** Without `read` and `large`, only the file's name is known. */
type HeldFile = SeenFile & { read?: Read; large?: LargeFile }
type Held = {
  places: readonly string[]
  /** Everything that is to be let go at the end. */
  large: Set<LargeFile>
  files: Map<string, HeldFile>
  /** What commands changed or removed before the person put something else there. */
  replaced: ChangedFile[]
  /** What agents have put into the trash. */
  trashed: Map<string, SeenFile>
  /** Paths by file id. */
  folders: Map<string, string>
  /** Folders that could not be read completely. */
  partly: Set<string>
}
/** `real` is where the file actually was. A folder on its path may have been a link and no longer be one. */
type Read = { bytes: Uint8Array; real: string }
/**
 * `content` is what the file held. Of a large one it can be read until the call is let go. `left` is set if the person has put something else
 * there since: null if nothing was left there, otherwise empty. `now`: where the file, or the folder around it, has moved since.
 */
type ChangedFile = { file: string; content?: OldContent; real?: string; mode: number; left?: '' | null; now?: string }
/** What became of the held places, as far as could be seen. */
export type Changes = {
  changed: ChangedFile[]
  /** Moved files and folders, without the contents of moved folders. */
  moved: { from: string; to: string }[]
  made: string[]
  partly: string[]
  /** Each single file that was written, made or removed. */
  touched: ReadonlyMap<string, Touch>
}
type Touch = 'created' | 'changed' | 'deleted'
/** What the person did through the app while commands run: moved or trashed something, made it, or saved a text over another. */
export type PersonsDoing =
  /** Agents' removals go to the trash as well. */
  | { from: string; to: string; isTrashed?: boolean; isAgents?: boolean }
  | { at: string; saved?: { bytes: Uint8Array; seen: SeenFile; was: SeenFile | undefined } }
/** Where a call's files are, and since when they are held. */
export type HeldPlaces = { places: readonly string[]; since: number; isLook?: boolean }
/** `folder` is for copies. Nothing is held in places that are `closed` to the command. */
export type HoldsLarge = { closed: readonly string[]; folder: string }
export const NO_CHANGES: Changes = { changed: [], moved: [], made: [], partly: [], touched: new Map() }

export function createHeldFiles(clock = () => performance.now(), largeFiles = createLargeFiles()) {
  const open = new Map<number, Held>()
  /** Where nothing is read. What the person does there isn't followed. */
  const looks = new Map<number, Held>()
  /** What calls that have ended still need. */
  const ended = new Map<number, Held['large']>()
  let recent: Held['files'][] = []
  const startLimit = () => {
    const until = clock() + READ_WITHIN_MS
    return () => clock() > until
  }
  return {
    /** Reads the given files, and those in the given folders. Larger ones are kept only if it is said how. */
    hold(call: number, places: readonly string[], holdsLarge?: HoldsLarge): void {
      const look = lookAt(places, { isLate: startLimit() })
      const isLate = startLimit()
      const files: Held['files'] = new Map()
      const unread: Look['files'] = []
      const read = createReader()
      let room = MOST_KEPT.bytes
      let copies = 0
      for (const [file, seen] of persons(look.files)) {
        if (files.has(file)) continue
        const fits = copies < MOST_KEPT.files && !isLate() && seen.size <= Math.min(room, MOST_KEPT.ofOne)
        const known = fits ? recent.map((each) => each.get(file)).find((each) => each?.read && isSame(each, seen)) : undefined
        const found = fits ? (known?.read ?? read(file, seen.size)) : undefined
        // Others work here too. What they have removed since the look isn't there when the command begins.
        if (fits && !found && !seenAt(file)) continue
        files.set(file, { ...seen, ...(found && { read: found }) })
        if (!found) unread.push([file, seen])
        room -= found?.bytes.length ?? 0
        copies += Number(found !== undefined)
      }
      recent = [files, ...recent].slice(0, REMEMBERED)
      const large = new Set<LargeFile>()
      const isBuildOutput = createBuildOutputCheck()
      const isTooLate = startLimit()
      // Named files come first, then the smallest.
      for (const [file, seen] of unread) {
        if (!holdsLarge || isTooLate()) break
        const { closed, folder } = holdsLarge
        const isLeftOut = closed.some((place) => isAtOrIn(place, file)) || isBuildOutput(path.dirname(file))
        const held = isLeftOut ? undefined : largeFiles.hold(file, seen, { folder, isLate: isTooLate, isNamed: places.includes(file) })
        if (!held) continue
        large.add(held)
        files.set(file, { ...seen, large: held })
      }
      open.set(call, { ...heldOf(places, look, files), large })
    },
    /** Only learns which files are in the given places. */
    look(call: number, places: readonly string[]): void {
      const look = lookAt(places, { isLate: startLimit(), isOwn: true })
      looks.set(call, heldOf(places, look, new Map(look.files)))
    },
    /** Takes what the person does for how the commands that run found it. What one had changed before is kept as well. */
    take(doing: PersonsDoing): void {
      for (const held of open.values()) {
        const moved = 'from' in doing ? moveHeld(held, doing) : undefined
        // What was moved may have come from elsewhere.
        const arrived = 'from' in doing ? { at: doing.to } : doing
        if (held.places.some((place) => isAtOrIn(place, arrived.at))) takeHeld(held, arrived, moved)
      }
    },
    /** Returns what commands that still run have moved to the given places, with the places that it had before them. */
    movedTo(places: readonly string[]): Changes['moved'] {
      const before = new Map(Array.from(open.values()).flatMap(placesById))
      return places.flatMap((to) => {
        const id = idAt(to)
        const from = id === undefined ? undefined : before.get(id)
        return from !== undefined && from !== to && idAt(from) !== id ? [{ from, to }] : []
      })
    },
    letGo(call: number): void {
      for (const large of open.get(call)?.large ?? ended.get(call) ?? []) large.letGo()
      open.delete(call)
      ended.delete(call)
    },
    /** Returns the files that have changed, with their earlier contents. After a new start of the thread, their times tell which. */
    changed(call: number, asked?: HeldPlaces): Changes {
      const unknown = asked && heldOf(asked.places, { folders: new Map(), partly: new Set(asked.places) })
      const held = open.get(call) ?? looks.get(call) ?? unknown
      open.delete(call)
      looks.delete(call)
      if (!held) return NO_CHANGES
      const after = lookAt(held.places, { isLate: startLimit(), isOwn: asked?.isLook })
      if (asked && held.partly.size) addUnseen(held, after, asked.since)
      const now = new Map(after.files)
      for (const file of held.files.keys()) {
        const there = now.has(file) ? undefined : seenAt(file)
        if (there) now.set(file, there)
      }
      const byId = new Map(after.files.map(([, seen]) => [seen.id, seen]))
      const changed = Array.from(held.files).flatMap(([file, before]): ChangedFile[] => {
        const there = now.get(file)
        const isOnlyMoved = there?.id !== before.id && byId.get(before.id)?.writtenAt === before.writtenAt
        // A large file's tags and permissions aren't worth a copy.
        const isUnwritten = before.large && there?.id === before.id && !isWritten(before, there)
        return isOnlyMoved || isUnwritten || (there && isSame(before, there)) ? [] : [{ file, mode: before.mode, ...contentOf(before) }]
      })
      if (held.large.size) ended.set(call, held.large)
      const { made, moved, wentTo } = placesChanged(held, after)
      const withPlaceNow = (each: ChangedFile): ChangedFile => {
        const around = wentTo.get(path.dirname(each.file))
        const place = wentTo.get(each.file) ?? (around && path.join(around, path.basename(each.file)))
        return place === undefined ? each : { ...each, now: place }
      }
      return {
        changed: [...held.replaced, ...changed.map(withPlaceNow)],
        made,
        moved,
        partly: [...held.partly.union(after.partly)],
        touched: touchedOf(held, now),
      }
    },
  }
}

function heldOf(places: readonly string[], { folders, partly }: Omit<Look, 'files'>, files: Held['files'] = new Map()): Held {
  return { files, folders, large: new Set(), partly, places, replaced: [], trashed: new Map() }
}

/** Beyond the limits, files weren't looked at before. Those that were there are known by their times. */
function addUnseen({ files, folders }: Held, after: Look, since: number): void {
  const known = new Set(Array.from(files.values(), ({ id }) => id))
  const wasThere = (id: string) => !isSince(bornOf(id), since)
  for (const [file, seen] of after.files) {
    if (files.has(file) || known.has(seen.id) || !wasThere(seen.id)) continue
    const [changedAt, writtenAt] = [seen.changedAt, seen.writtenAt].map((time) => (isSince(time, since) ? NaN : time))
    files.set(file, { ...seen, changedAt, writtenAt })
  }
  for (const [id, folder] of after.folders) if (!folders.has(id) && wasThere(id)) folders.set(id, folder)
}

function touchedOf({ files, replaced, trashed }: Held, now: ReadonlyMap<string, SeenFile>): Changes['touched'] {
  const before = new Map([...trashed, ...files])
  const touched = new Map(replaced.map(({ file }) => [file, 'changed' as Touch]))
  for (const [file, there] of now) {
    const was = before.get(file)
    if (!was || isWritten(was, there)) touched.set(file, was ? 'changed' : 'created')
  }
  for (const file of before.keys()) if (!now.has(file)) touched.set(file, 'deleted')
  return touched
}

/** Files get the time of the system's last tick, which is slightly in the past. */
const TICK_MS = 20
/** Some disks store times only to two seconds. */
const COARSE_DISK_MS = 2000

/** Whether a file time can be later than a moment, given how coarse disk times are. */
export const isSince = (diskTimeMs: number, moment: number): boolean =>
  diskTimeMs >= moment - (diskTimeMs % 1000 === 0 ? COARSE_DISK_MS : TICK_MS)

const placesById = ({ files, folders }: Held) => [...Array.from(files, ([file, { id }]) => [id, file] as const), ...folders]

/** Returns the new paths of the held files that were moved. */
function moveHeld(held: Held, { from, isAgents, isTrashed, to }: Extract<PersonsDoing, { from: string }>): Set<string> {
  const { files, folders, large, trashed } = held
  const moved = new Map<string, HeldFile>()
  for (const [file, seen] of Array.from(files)) {
    if (!isAtOrIn(from, file)) continue
    const place = to + file.slice(from.length)
    // A rename changes the file's time of change, and nothing in it.
    const now = seenAt(place)
    const isUntouched = now?.id === seen.id && now.writtenAt === seen.writtenAt
    // What a command changed before the file went to the trash is still missing where it was.
    if (isTrashed && !isUntouched) continue
    files.delete(file)
    if (isAgents) trashed.set(file, seen)
    if (!isTrashed) moved.set(place, isUntouched ? { ...seen, ...now } : seen)
    else if (seen.large) {
      // It comes back from the trash. As long as it is held, emptying the trash frees no space.
      seen.large.letGo()
      large.delete(seen.large)
    }
  }
  for (const [file, seen] of moved) putHeld(held, file, seen)
  for (const [id, folder] of folders) if (isAtOrIn(from, folder)) folders.set(id, to + folder.slice(from.length))
  return new Set(moved.keys())
}

/** Whatever was held there before, a command has changed or removed it: the person's own doing is told. */
function putHeld({ files, replaced }: Held, file: string, now: HeldFile, left: ChangedFile['left'] = null): void {
  const before = files.get(file)
  if (before) replaced.push({ file, left, mode: before.mode, ...contentOf(before) })
  files.set(file, now)
}

function takeHeld(held: Held, { at, saved }: Exclude<PersonsDoing, { from: string }>, moved?: ReadonlySet<string>): void {
  const { files, folders } = held
  if (saved) {
    const { bytes, seen, was } = saved
    // A command may have moved the file there.
    const file = files.has(at) ? at : (Array.from(files).find(([, { id }]) => id === was?.id)?.[0] ?? at)
    const before = files.get(file)
    const isUntouched = (each: SeenFile) => before && (file === at ? isSame(before, each) : !isWritten(before, each))
    const now = { ...seen, read: { bytes, real: at } }
    if ([was, seen].some((each) => each && isUntouched(each))) files.set(file, now)
    else putHeld(held, file, now, was ? '' : null)
    return
  }
  const made = lookAt([at], { isLate: () => false })
  const read = createReader()
  for (const [file, seen] of made.files) {
    const before = files.get(file)
    if (moved?.has(file) || (before && isSame(before, seen))) continue
    const found = seen.size <= MOST_KEPT.ofOne ? read(file, seen.size) : undefined
    putHeld(held, file, { ...seen, ...(found && { read: found }) })
  }
  for (const [id, folder] of made.folders) folders.set(id, folder)
}

function contentOf({ large, read }: HeldFile): Pick<ChangedFile, 'content' | 'real'> {
  if (read) return { content: read.bytes.slice(), real: read.real }
  const file = large?.find()
  return large && file !== undefined ? { content: { file, spare: file }, real: large.real } : {}
}

/** Compares two looks by file ids, not by names. */
function placesChanged(before: Held, after: Look): Pick<Changes, 'moved' | 'made'> & { wentTo: ReadonlyMap<string, string> } {
  const were = new Map(placesById(before))
  /** The places of files and folders before. What is now in the place of something that has moved away is new, or of another kind. */
  const [files, folders] = [new Set(before.files.keys()), new Set(before.folders.values())]
  const now = [
    ...Array.from(after.folders, ([id, place]) => ({ id, place, places: folders })),
    ...after.files.map(([place, { id }]) => ({ id, place, places: files })),
  ]
  for (const { id } of now) {
    const from = were.get(id)
    if (from !== undefined && idAt(from) !== id) for (const places of [files, folders]) places.delete(from)
  }
  const moved: Changes['moved'] = []
  /** Includes files that only moved along with their folder. */
  const wentTo = new Map<string, string>()
  const made = new Set<string>()
  // Sorted by length, a folder comes before its contents.
  for (const { id, place, places } of now.toSorted((one, other) => one.place.length - other.place.length)) {
    const from = were.get(id)
    const around = path.dirname(place)
    if (from === place || (from !== undefined && idAt(from) === id)) continue
    if (from === undefined) {
      if (!places.has(place) && !made.has(around)) made.add(place)
      continue
    }
    wentTo.set(from, place)
    if (wentTo.get(path.dirname(from)) !== around || path.basename(from) !== path.basename(place)) moved.push({ from, to: place })
  }
  return { moved, made: [...made], wentTo }
}

/** What git can't give back comes first, in the same order. */
function persons(files: Look['files']): Look['files'] {
  if (files.length < MANY_FILES) return files
  const isInGit = createGitCheck()
  const { known = [], others = [] } = Object.groupBy(files, ([file, seen]) => (isInGit(file, seen) ? 'known' : 'others'))
  return [...others, ...known]
}
/** Fewer can all be read. */
const MANY_FILES = 1000

type Stamp = Pick<SeenFile, 'changedAt' | 'id' | 'size'>
/** Files that were unpacked or copied together often have the same time and size, so renaming can put one in the place of another. */
const isSame = (one: Stamp, other: Stamp) => one.id === other.id && one.changedAt === other.changedAt && one.size === other.size
/** Otherwise, at most its tags and permissions have changed. */
const isWritten = (before: SeenFile, now: SeenFile) => before.writtenAt !== now.writtenAt || before.size !== now.size

type Look = { files: [string, SeenFile][]; folders: Map<string, string>; partly: Set<string> }

/** The chat's own folder also has the copies that the app keeps (`isOwn`). */
type Looking = { isLate: () => boolean; isOwn?: boolean | undefined }

/** Takes named files first, then the smallest: people mostly write small files themselves. */
function lookAt(places: readonly string[], how: Looking): Look {
  const look: Look = { files: [], folders: new Map(), partly: new Set() }
  const named: Look['files'] = []
  const roots: string[] = []
  // Sorting puts a folder before its contents.
  for (const place of places.toSorted()) {
    const seen = seenAt(place)
    if (seen) named.push([place, seen])
    else if (!roots.some((folder) => isAtOrIn(folder, place))) {
      roots.push(place)
      lookBelow(place, look, how)
    }
  }
  return { ...look, files: [...named, ...look.files.toSorted(([, one], [, other]) => one.size - other.size)] }
}

function lookBelow(root: string, { files, folders, partly }: Look, { isLate, isOwn }: Looking): void {
  const own = idAt(root)
  if (own !== undefined) folders.set(own, root)
  const waiting = [root]
  let room = MOST_KEPT.files
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    if (isLate()) return void partly.add(root)
    for (const entry of entriesOf(folder)) {
      const place = folder + path.sep + entry.name
      if (entry.isDirectory()) {
        if (SKIPPED.has(entry.name) || (isOwn && entry.name === VERSIONS_FOLDERS[0])) continue
        waiting.push(place)
        const id = idAt(place)
        if (id !== undefined) folders.set(id, place)
      } else if (entry.isFile() && isTheWork(entry.name)) {
        if (room === 0) return void partly.add(root)
        const seen = seenAt(place)
        if (seen) files.push([place, seen])
        room--
      }
    }
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function statsAt(file: string) {
  try {
    return lstatSync(file, { throwIfNoEntry: false })
  } catch {
    return undefined // The file can't be examined, so it can't be kept either.
  }
}

const idOf = ({ birthtimeMs, dev, ino }: Stats) => `${dev}:${ino}:${birthtimeMs}`
const bornOf = (id: string) => Number(id.slice(id.lastIndexOf(':') + 1))

function idAt(place: string): string | undefined {
  const stats = statsAt(place)
  return stats && idOf(stats)
}

export function seenAt(file: string): SeenFile | undefined {
  const stats = statsAt(file)
  return stats?.isFile() ? seenOf(stats) : undefined
}

export const seenOf = (stats: Stats): SeenFile => ({
  changedAt: stats.ctimeMs,
  id: idOf(stats),
  mode: stats.mode,
  size: stats.size,
  writtenAt: stats.mtimeMs,
})

const BLOCK_BYTES = 1024 * 1024

/** Reads files one after another into large blocks, because allocating thousands of small buffers takes longer than filling them. */
function createReader() {
  let block = new Uint8Array(0)
  let used = 0
  /** Returns nothing if the file has become shorter or can't be opened. */
  return (file: string, size: number): Read | undefined => {
    if (size > block.length - used) {
      block = new Uint8Array(Math.max(size, BLOCK_BYTES))
      used = 0
    }
    const bytes = block.subarray(used, used + size)
    const real = fill(bytes, file)
    if (real === undefined) return undefined
    used += size
    return { bytes, real }
  }
}

/** Returns the real path of the file that was read. */
function fill(bytes: Uint8Array, file: string): string | undefined {
  try {
    const descriptor = openSync(file, 'r')
    try {
      for (let at = 0; at < bytes.length;) {
        const count = readSync(descriptor, bytes, at, bytes.length - at, at)
        if (!count) return undefined
        at += count
      }
      return whereIsOpen(descriptor, file)
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined // The file can't be read, so it can't be kept either.
  }
}
