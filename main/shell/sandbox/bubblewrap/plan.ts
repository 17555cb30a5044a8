import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { outermostFirst, type Access, type HeldPlace } from '../held-places.ts'

// What a program in the sandbox sees of the disk is decided here, over what the plan is told, and looked up nowhere else.

/** What lies at a place; a link is not followed. */
export type PlaceKind = 'file' | 'folder' | 'link' | 'socket'

/** The disk as the program inside could come to it: what it could not enter is not there. */
export type DiskView = {
  kindAt: (place: string) => PlaceKind | undefined
  /** Nothing for a folder that can't be listed. */
  list: (folder: string) => { name: string; kind: PlaceKind }[]
  /** Whether the person's own programs can put something else in the place of what a folder holds. */
  isPersons: (folder: string) => boolean
}

export type Told = {
  disk: DiskView
  /** Where access changes from what it is around, by real paths. Of two for one place the later one holds. */
  places: readonly HeldPlace[]
  /** The chat's own temporary folder, the places that it stands for, and what of these stays the computer's. */
  temp?: { folder: string; standsFor: readonly string[]; kept: readonly HeldPlace[] }
  others: {
    /** Sockets on which other programs of this computer listen. */
    sockets: readonly string[]
    /** Folders in which they may begin to. */
    folders: readonly string[]
    /** Folders whose sockets are the agent's own. */
    own: readonly string[]
  }
}

/** One change to the disk that a program sees, which begins as the whole disk. */
export type Mount =
  | { at: string; access: 'read' | 'write'; from: string }
  /**
   * What stands in for a closed place. `passage`: a folder that holds open places, to which a program comes through it without listing it.
   * `empty`: a folder of other programs' sockets, which nobody need hear of who only looks around.
   */
  | { at: string; access: 'closed'; as: 'file' | 'folder' | 'passage' | 'socket' | 'empty' }
  /** A folder that holds the mounts in it and these links, and to which nothing comes. */
  | { at: string; access: 'listed'; links: string[] }

/** A folder that programs get less of than its rules give, since it would take too many mounts. */
export type Narrowed = {
  folder: string
  access: 'closed' | 'read'
  /** What would have to be held one by one otherwise: a link, or a name at which nothing may appear. */
  because: { place: string; isLink: boolean } | { closedPlaces: number }
}

export type MountPlan = {
  wholeDisk: 'read' | 'write'
  /** Outermost first. */
  mounts: Mount[]
  /** What the chat's temporary folder needs for something else to be put over it. Outermost first. */
  mountPoints: { place: string; isFolder: boolean }[]
  narrowed: Narrowed[]
}

/** A place was there when the sandbox was planned, and another one, or none, when it was to be held. */
export class PlaceMovedError extends Error {
  override readonly name = 'PlaceMovedError'
}

/** What a folder may cost to stay writable, and what all such folders may. The time for a mount grows with the number of those before it. */
const MOST_FOR_ONE_FOLDER = 300
const MOST_FOR_FOLDERS = 600
/** With so many a program starts in about a second, and bubblewrap takes 9,000 words at most. */
const MOST_MOUNTS = 1000
/** So many closed places in one folder make it worth closing as a whole, where there are too many. */
const CROWD = 50

/** What a program sees from a place on, up to the next region inside: the place itself or, for `/tmp`, the chat's own folder. */
type Region = { at: string; access: Access; from: string; isOthers?: true; links?: string[] }
type Regions = Map<string, Region>

/** The fewest mounts that give each place its access: every mount costs each program time. */
export function planMounts({ disk, others, places, temp }: Told): MountPlan {
  const regions: Regions = new Map([['/', { at: '/', access: 'read', from: '/' }]])
  for (const { access, path: at } of places) regions.set(at, { at, access, from: at })
  if (temp) {
    for (const at of temp.standsFor) if (disk.kindAt(at)) regions.set(at, { at, access: 'write', from: temp.folder })
    for (const { access, path: at } of temp.kept) if (!regions.has(at)) regions.set(at, { at, access, from: at })
  }
  closeOthers(regions, others, disk)
  const narrowed = keepAsItIs(regions, places, disk)
  const wholeDisk = regions.get('/')?.access
  if (!wholeDisk || wholeDisk === 'closed') throw new Error('The permission settings close the whole disk, and no program runs without it.')
  const apart = mountsFor(listedApart(regions, disk), wholeDisk, disk, temp?.folder)
  if (apart.mounts.length <= MOST_MOUNTS) return { wholeDisk, ...apart, narrowed }
  for (;;) {
    const planned = mountsFor(regions, wholeDisk, disk, temp?.folder)
    const crowd = planned.mounts.length > MOST_MOUNTS ? closedCrowd(planned.mounts) : undefined
    if (!crowd) return { wholeDisk, ...planned, narrowed }
    // What is open in there by a rule of its own stays open.
    regions.set(crowd.folder, { at: crowd.folder, access: 'closed', from: crowd.folder })
    narrowed.push({ folder: crowd.folder, access: 'closed', because: { closedPlaces: crowd.size } })
  }
}

type Seen = { access: Mount['access']; shows: string }

/** What a place shows by the innermost region or mount around it. */
function seenAt(around: ReadonlyMap<string, { access: Mount['access']; from?: string }>, place: string): Seen | undefined {
  for (let at = place; ; at = path.dirname(at)) {
    const { access, from = at } = around.get(at) ?? {}
    if (access) return { access, shows: from === at ? place : from + place.slice(at.length) }
    if (at === '/') return undefined
  }
}

/** Whether a program would see the place itself there, if only to read it. */
function isSeen(regions: Regions, place: string): boolean {
  const seen = seenAt(regions, place)
  return seen?.access !== 'closed' && seen?.shows === place
}

/**
 * A program that can speak to the person's other programs acts through them, past every rule on files. A folder that holds nothing
 * but sockets is closed as a whole: nobody then moves it to where it is not looked for.
 */
function closeOthers(regions: Regions, { folders, own, sockets }: Told['others'], disk: DiskView) {
  const reached = sockets.filter((socket) => isSeen(regions, socket) && !own.some((folder) => isAtOrIn(folder, socket)))
  // The kernel knows a socket by its first name. Some programs give it another one in the same folder, as `ssh` does with the one by
  // which it shares a connection.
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
 * No mount can stand where nothing lies, nor on a link. A folder that may be changed and in which something must not appear, or a
 * link must stay, takes and loses no entries at all; what it has stays as open as it was.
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
 * A mount is gone once what it lies on is replaced, as programs that keep passwords do with their file at each change, and none lies on
 * what comes later. A program that runs by then would read both. So of a folder with closed places it sees what was in it, each by itself.
 */
function listedApart(plain: Regions, disk: DiskView): Regions {
  const regions: Regions = new Map(plain)
  const holders = new Set(
    [...regions.values()].flatMap(({ access, at, isOthers }) => (access === 'closed' && !isOthers ? path.dirname(at) : [])),
  )
  for (const folder of holders) {
    const isRead = isSeen(regions, folder) && seenAt(regions, folder)?.access === 'read'
    if (folder === '/' || !isRead || !disk.isPersons(folder)) continue
    const entries = disk.list(folder).map(({ kind, name }) => ({ at: path.join(folder, name), kind }))
    if (entries.length > MOST_FOR_ONE_FOLDER) continue
    for (const { at } of entries) if (!regions.has(at)) regions.set(at, { at, access: 'read', from: at })
    const links = entries.flatMap(({ at, kind }) => (kind === 'link' ? at : []))
    regions.set(folder, { at: folder, access: 'read', from: folder, links })
  }
  return regions
}

/** The innermost folder that holds many closed places and is not closed itself. */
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
    // Without it the computer's own would be there.
    if (from !== at && kind !== 'folder') throw new PlaceMovedError(`${from} is gone`)
    if (!kind || kind === 'link') continue
    const points = shows === at ? [] : pointsFor(shows, kind === 'folder', { disk, temp })
    if (!points) continue
    mountPoints.push(...points)
    // A folder with a held place somewhere in it could be moved away, and the place with it, out of its rule. What something is mounted
    // on cannot be moved, so each folder on the way gets a mount of itself.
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
 * What is still to be made in the chat's temporary folder so that something can be put over a place in it; nothing at all where the agent
 * has something else there, which stays.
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

/** From the closest one outwards, without the one that is named or the root. */
function foldersAbove(place: string, outermost = '/'): string[] {
  const folders: string[] = []
  for (let folder = path.dirname(place); folder !== outermost && folder !== '/'; folder = path.dirname(folder)) folders.push(folder)
  return folders
}
