import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { outermostFirst, type Access, type HeldPlace } from '../held-places.ts'

// Decides what a program in the sandbox sees of the disk. Everything that this depends on is passed in; nothing is looked up here.

/** What is at a place. Links aren't followed. */
export type PlaceKind = 'file' | 'folder' | 'link' | 'socket'

/** The disk as the program inside could access it. Places that it couldn't enter count as missing. */
export type DiskView = {
  kindAt: (place: string) => PlaceKind | undefined
  /** Empty for a folder that can't be listed. */
  list: (folder: string) => { name: string; kind: PlaceKind }[]
  /** Whether programs outside, of the person or of others, can replace what a folder contains. The system's own folders don't count. */
  isReplaceable: (folder: string) => boolean
  /** When a place was last read or changed, in milliseconds. The folder in which the program works comes after all others. */
  usedAt: (place: string) => number
}

export type Told = {
  disk: DiskView
  /** Where access differs from that of the surrounding folder, by real path. If a place is listed twice, the later entry counts. */
  places: readonly HeldPlace[]
  /** Files in whose place programs see another one, unless they may change them. */
  replaced?: readonly { at: string; by: string }[]
  /** Folders that programs may only read, and the copies in which they may write instead, except in the folders `kept`. */
  copied?: readonly { at: string; from: string; kept?: readonly string[] }[]
  /** The chat's own temporary folder, the places that it stands for, and those inside them that remain the computer's. */
  temp?: { folder: string; standsFor: readonly string[]; kept: readonly HeldPlace[] }
  others: {
    /** Sockets on which other programs of this computer are listening. */
    sockets: readonly string[]
    /** Folders in which they may open new ones. */
    folders: readonly string[]
    /** Folders whose sockets belong to the agent. */
    own: readonly string[]
  }
}

/** One change to the disk as a program sees it. At first, it sees the whole disk. */
export type Mount =
  | { at: string; access: 'read' | 'write'; from: string }
  /**
   * `as` is what takes the place of something closed. `passage` is a folder with open places inside. A program can pass through it but not
   * list it. `empty` replaces a folder of other programs' sockets, so that programs that only look around see no refusal.
   */
  | { at: string; access: 'closed'; as: 'file' | 'folder' | 'passage' | 'socket' | 'empty' }
  /** A folder that contains only the mounts in it and these links. Nothing can be added. */
  | { at: string; access: 'listed'; links: string[] }

/** A folder to which programs get less access than its rules allow, because full access would need too many mounts. */
export type Narrowed = {
  folder: string
  access: 'closed' | 'read' | 'missing'
  /**
   * What would have needed separate mounts: a link, or a name that must stay free. `missing` lists the entries that programs don't see of a
   * folder with closed places in it.
   */
  because: { place: string; isLink: boolean } | { closedPlaces: number } | { openedFiles: number } | { missing: string[] }
}

export type MountPlan = {
  wholeDisk: 'read' | 'write'
  /** Outermost first. */
  mounts: Mount[]
  /** What has to be created in the chat's temporary folder as mount points. Outermost first. */
  mountPoints: { place: string; isFolder: boolean }[]
  narrowed: Narrowed[]
}

/** A place has changed or disappeared between planning the sandbox and setting it up. */
export class PlaceMovedError extends Error {
  override readonly name = 'PlaceMovedError'
}

/**
 * The most mounts for the entries of one folder, and of all folders together if not all entries fit. Each mount takes longer the more there
 * are already.
 */
const MOST_FOR_ONE_FOLDER = 300
const MOST_FOR_FOLDERS = 600
/** With this many, a program needs about a second to start. bubblewrap accepts at most 9,000 arguments. */
const MOST_MOUNTS = 1000
/** If there are too many mounts, a folder with at least this many closed places is closed as a whole. */
const CROWD = 50

/**
 * What a program sees at a place and below it, up to the next region inside. `from` is the place itself or what replaces it, such as the
 * chat's own folder for `/tmp`.
 */
type Region = { at: string; access: Access; from: string; isOthers?: true; links?: string[] }
type Regions = Map<string, Region>

/** Finds the fewest mounts that give each place its access, since every mount makes programs start more slowly. */
export function planMounts({ copied = [], disk, others, places, replaced = [], temp }: Told): MountPlan {
  const regions: Regions = new Map([['/', { at: '/', access: 'read', from: '/' }]])
  for (const { access, path: at } of places) regions.set(at, { at, access, from: at })
  if (temp) {
    for (const at of temp.standsFor) if (disk.kindAt(at)) regions.set(at, { at, access: 'write', from: temp.folder })
    for (const { access, path: at } of temp.kept) if (!regions.has(at)) regions.set(at, { at, access, from: at })
  }
  for (const { at, by } of replaced) {
    const isShown = isSeen(regions, path.dirname(at)) && seenAt(regions, at)?.access !== 'write' && disk.kindAt(at) === 'file'
    if (isShown) regions.set(at, { at, access: 'read', from: by })
  }
  for (const { at, from, kept = [] } of copied) {
    if (seenAt(regions, at)?.access !== 'read' || !isSeen(regions, at)) continue
    for (const inside of kept.map((name) => path.join(at, name)))
      if (!regions.has(inside)) regions.set(inside, { at: inside, access: 'read', from: inside })
    regions.set(at, { at, access: 'write', from })
  }
  closeOthers(regions, others, disk)
  const narrowed = keepAsItIs(regions, places, disk)
  const wholeDisk = regions.get('/')?.access
  if (!wholeDisk || wholeDisk === 'closed') throw new Error('The permission settings close the whole disk, and no program runs without it.')
  const planWith = (mostEntries: number): MountPlan => {
    const { apart, missing } = listedApart(regions, disk, mostEntries)
    return { wholeDisk, ...mountsFor(apart, wholeDisk, disk, temp?.folder), narrowed: [...narrowed, ...missing] }
  }
  let forEntries: number | undefined
  for (;;) {
    const whole = planWith(Infinity)
    if (whole.mounts.length <= MOST_MOUNTS) return whole
    const bare = planWith(0).mounts
    const room = MOST_MOUNTS - bare.length
    // Without the settings and tools in the home folder, hardly any program works, so many opened files don't displace these.
    forEntries ??= Math.min(whole.mounts.length - bare.length, MOST_FOR_ONE_FOLDER)
    const excess = forEntries - room
    if (excess <= 0) return planWith(Math.min(room, MOST_FOR_FOLDERS))
    const opened = openedFiles(regions, disk)
    const crowd = opened.length < excess ? closedCrowd(bare) : undefined
    if (crowd) {
      // Places inside that are open by their own rule stay open.
      regions.set(crowd.folder, { at: crowd.folder, access: 'closed', from: crowd.folder })
      narrowed.push({ folder: crowd.folder, access: 'closed', because: { closedPlaces: crowd.size } })
    } else if (opened.length) narrowed.push(...leaveOut(regions, opened.slice(0, excess)))
    else return planWith(Math.max(0, room))
  }
}

type Seen = { access: Mount['access']; shows: string }

/** What a program sees at a place, as the innermost region or mount around it determines. */
function seenAt(around: ReadonlyMap<string, { access: Mount['access']; from?: string }>, place: string): Seen | undefined {
  for (let at = place; ; at = path.dirname(at)) {
    const { access, from = at } = around.get(at) ?? {}
    if (access) return { access, shows: from === at ? place : from + place.slice(at.length) }
    if (at === '/') return undefined
  }
}

/** Whether a program would see the real place there, even if only for reading. */
function isSeen(regions: Regions, place: string): boolean {
  const seen = seenAt(regions, place)
  return seen?.access !== 'closed' && seen?.shows === place
}

/**
 * Closes the sockets of the person's other programs. A program that can talk to these acts through them, and gets past every rule about
 * files. A folder that contains only sockets is closed as a whole, so that a new socket in it is closed too.
 */
function closeOthers(regions: Regions, { folders, own, sockets }: Told['others'], disk: DiskView) {
  const reached = sockets.filter((socket) => isSeen(regions, socket) && !own.some((folder) => isAtOrIn(folder, socket)))
  // The kernel knows a socket only by its first name. Some programs rename it within the folder, like `ssh` does with the socket for
  // sharing a connection.
  const [named, renamed] = [reached.filter(disk.kindAt), reached.filter((socket) => !disk.kindAt(socket))]
  const others = [...new Set(renamed.map((socket) => path.dirname(socket)))].flatMap((folder) =>
    disk.list(folder).flatMap(({ kind, name }) => (kind === 'socket' ? path.join(folder, name) : [])),
  )
  for (const socket of [...named, ...others]) {
    const folder = path.dirname(socket)
    const isTheirs = !regions.has(folder) && disk.list(folder).every(({ kind }) => kind === 'socket' || kind === 'link')
    const at = isTheirs ? folder : socket
    if (!regions.has(at)) regions.set(at, { at, access: 'closed', from: at, isOthers: true })
  }
  for (const at of folders) if (isSeen(regions, at)) regions.set(at, { at, access: 'closed', from: at, isOthers: true })
}

/**
 * Handles places where nothing can be mounted: names that must stay free, and links that must stay. If the folder around such a place is
 * writable, it becomes read-only, so that entries can't be added or removed. Its existing entries stay as open as they were.
 */
function keepAsItIs(regions: Regions, places: readonly HeldPlace[], disk: DiskView): Narrowed[] {
  const narrowed: Narrowed[] = []
  let left = MOST_FOR_FOLDERS
  const reasons = new Map<string, HeldPlace>()
  for (const place of places) {
    if (!place.stays || (place.stays === 'missing' && disk.kindAt(place.path))) continue
    let folder = path.dirname(place.path)
    while (folder !== '/' && !disk.kindAt(folder)) folder = path.dirname(folder)
    if (!reasons.has(folder)) reasons.set(folder, place)
  }
  for (const [folder, { path: place, stays }] of outermostFirst([...reasons], ([at]) => at)) {
    if (!isSeen(regions, folder) || seenAt(regions, folder)?.access !== 'write') continue
    const entries = disk.list(folder).flatMap(({ kind, name }) => (kind === 'link' ? [] : path.join(folder, name)))
    const changeable = entries.filter((entry) => !regions.has(entry))
    if (changeable.length > Math.min(MOST_FOR_ONE_FOLDER, left))
      narrowed.push({ folder, access: 'read', because: { place, isLink: stays === 'link' } })
    else {
      left -= changeable.length
      for (const at of changeable) regions.set(at, { at, access: 'write', from: at })
    }
    regions.set(folder, { at: folder, access: 'read', from: folder })
  }
  return narrowed
}

/**
 * A mount disappears if the file under it is replaced, as password programs do with their file at each change. The new file has no mount,
 * so a running program could read it. The same happens if a folder further up is replaced. To prevent this, each folder above a closed place,
 * or above a file in whose place programs see another, shows only entries that it had at the start, each mounted separately. Those for which
 * there is no room are missing.
 */
function listedApart(plain: Regions, disk: DiskView, most: number): { apart: Regions; missing: Narrowed[] } {
  const isHidden = ({ access, at, from, isOthers }: Region) => (access === 'closed' && !isOthers) || (access === 'read' && from !== at)
  const holders = new Set([...plain.values()].filter(isHidden).flatMap(({ at }) => foldersAbove(at)))
  const folders = [...holders].filter(
    (folder) => isSeen(plain, folder) && seenAt(plain, folder)?.access === 'read' && disk.isReplaceable(folder),
  )
  const apart: Regions = new Map(plain)
  for (const at of folders) apart.set(at, { at, access: 'read', from: at, links: [] })
  const entries = folders.map((folder) =>
    disk.list(folder).flatMap(({ kind, name }): Entry[] => {
      const at = path.join(folder, name)
      return kind === 'link' || !apart.has(at) ? [{ at, folder, kind, name }] : []
    }),
  )
  const shown = new Set(entriesWithRoom(entries, most, disk))
  for (const { at, folder, kind } of shown)
    if (kind === 'link') apart.get(folder)?.links?.push(at)
    else apart.set(at, { at, access: 'read', from: at })
  const missing = folders.flatMap((folder, index): Narrowed[] => {
    const names = entries[index].flatMap((entry) => (shown.has(entry) ? [] : entry.name))
    return names.length ? [{ folder, access: 'missing', because: { missing: names } }] : []
  })
  return { apart, missing }
}

type Entry = { at: string; folder: string; kind: PlaceKind; name: string }

/** If not all entries fit, each folder shows those that programs need most, and all folders show equally many. */
function entriesWithRoom(folders: readonly Entry[][], most: number, disk: DiskView): Entry[] {
  if (most === 0) return []
  const fitting = folders.map((entries) =>
    entries.length <= MOST_FOR_ONE_FOLDER && most === Infinity ? entries : byNeed(entries, disk).slice(0, MOST_FOR_ONE_FOLDER),
  )
  if (most === Infinity) return fitting.flat()
  const inTurns = fitting.flatMap((entries) => entries.map((entry, turn) => ({ entry, turn })))
  return inTurns
    .toSorted((one, other) => one.turn - other.turn)
    .slice(0, most)
    .map(({ entry }) => entry)
}

/** Folders first, then dot files, which are mostly settings, then other files. Of each, those used last come first. */
function byNeed(entries: readonly Entry[], disk: DiskView): Entry[] {
  const groupOf = ({ kind, name }: Entry) => (kind === 'folder' || kind === 'link' ? 0 : name.startsWith('.') ? 1 : 2)
  return entries
    .map((entry) => ({ entry, group: groupOf(entry), usedAt: disk.usedAt(entry.at) }))
    .toSorted((one, other) => one.group - other.group || other.usedAt - one.usedAt)
    .map(({ entry }) => entry)
}

/** The files that are more open than the folder around them, such as those attached to a long chat. The ones opened first come first. */
function openedFiles(regions: Regions, disk: DiskView): { access: 'closed' | 'read'; at: string; folder: string }[] {
  return [...regions.values()].flatMap(({ access, at }) => {
    const folder = path.dirname(at)
    const around = seenAt(regions, folder)?.access
    const isOpened = (around === 'closed' && access !== 'closed') || (around === 'read' && access === 'write')
    return isOpened && disk.kindAt(at) === 'file' ? { access: around, at, folder } : []
  })
}

function leaveOut(regions: Regions, files: ReturnType<typeof openedFiles>): Narrowed[] {
  for (const { at } of files) regions.delete(at)
  return Array.from(
    Map.groupBy(files, ({ folder }) => folder),
    ([folder, inFolder]) => ({ folder, access: inFolder[0].access, because: { openedFiles: inFolder.length } }),
  )
}

/** The innermost folder that contains many closed places but isn't closed itself. */
function closedCrowd(mounts: readonly Mount[]): { folder: string; size: number } | undefined {
  const closed = new Set(mounts.flatMap(({ access, at }) => (access === 'closed' ? at : [])))
  const inside = new Map<string, number>()
  for (const at of closed) for (const folder of foldersAbove(at)) inside.set(folder, (inside.get(folder) ?? 0) + 1)
  const crowds = [...inside].flatMap(([folder, size]) => (size < CROWD || closed.has(folder) ? [] : { folder, size }))
  return outermostFirst(crowds, ({ folder }) => folder).at(-1)
}

function mountsFor(regions: Regions, wholeDisk: Access, disk: DiskView, temp?: string): Pick<MountPlan, 'mountPoints' | 'mounts'> {
  const mounts = new Map<string, Mount>()
  const mountPoints: MountPlan['mountPoints'] = []
  const nowSeenAt = (place: string) => seenAt(mounts, place) ?? { access: wholeDisk, shows: place }
  for (const { access, at, from, isOthers, links } of outermostFirst([...regions.values()], (region) => region.at)) {
    if (at === '/') continue
    const around = nowSeenAt(path.dirname(at))
    const shows = path.join(around.shows, path.basename(at))
    const isAsAround = shows === from ? around.access === access && !links : access === 'closed'
    if (isAsAround && around.access !== 'listed') continue
    const kind = disk.kindAt(from)
    // Without this check, the program would see the computer's own folder.
    if (from !== at && kind !== disk.kindAt(at)) throw new PlaceMovedError(`${from} is gone`)
    if (!kind || kind === 'link') continue
    const points = shows === at ? [] : pointsFor(shows, kind === 'folder', { disk, temp })
    if (!points) continue
    mountPoints.push(...points)
    // A folder around a protected place could be moved, and would take the place out of its rule. Mount points can't be moved, so each
    // folder on the way is mounted on itself.
    const above = foldersAbove(at)
    const mounted = above.findIndex((folder) => mounts.has(folder))
    if (around.access === 'write')
      for (const folder of above.slice(0, mounted === -1 ? above.length : mounted).reverse())
        mounts.set(folder, { at: folder, access: 'write', from: nowSeenAt(folder).shows })
    if (links) mounts.set(at, { at, access: 'listed', links })
    else if (access === 'closed') mounts.set(at, { at, access, as: kind === 'folder' && isOthers ? 'empty' : kind })
    else {
      for (const folder of above)
        if (mounts.get(folder)?.access === 'closed') mounts.set(folder, { at: folder, access: 'closed', as: 'passage' })
      mounts.set(at, { at, access, from })
    }
  }
  return { mounts: [...mounts.values()], mountPoints }
}

/**
 * What has to be created in the chat's temporary folder before something can be mounted at a place in it. Undefined if the agent has put
 * something else there, which then stays.
 */
function pointsFor(
  place: string,
  isFolder: boolean,
  { disk, temp }: { disk: DiskView; temp: string | undefined },
): MountPlan['mountPoints'] | undefined {
  const points: MountPlan['mountPoints'] = []
  for (const at of [...foldersAbove(place, temp).reverse(), place]) {
    const point = { place: at, isFolder: isFolder || at !== place }
    const kind = disk.kindAt(at)
    if (!kind) points.push(point)
    else if (kind === 'link' || (kind === 'folder') !== point.isFolder) return undefined
  }
  return points
}

/** The folders above a place, closest first, without `outermost` and the root. */
function foldersAbove(place: string, outermost = '/'): string[] {
  const folders: string[] = []
  for (let folder = path.dirname(place); folder !== outermost && folder !== '/'; folder = path.dirname(folder)) folders.push(folder)
  return folders
}
