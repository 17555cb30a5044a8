import { lstatSync, readlinkSync, existsSync } from 'node:fs'
import nodePath from 'node:path'
import { mkdirSync } from '../../../base/files/own-data.ts'
import { canonicalizeThroughMissing, entriesNow } from '../../../permissions/places/host-paths.ts'

/** The view of the disk from which a policy is made. */
export type DiskView = {
  exists: (path: string) => boolean
  list: (folder: string) => string[]
  makeFolder: (folder: string) => void
  /** The real path; null if it can't be resolved. */
  real: (path: string) => string | null
}

export const thisDisk: DiskView = {
  exists: existsSync,
  list: (folder) => entriesNow(folder).map(({ name }) => name),
  makeFolder: (folder) => mkdirSync(folder, { recursive: true }),
  real: (path) => canonicalizeThroughMissing(path),
}

/** What is at a path, without following links. */
type Glance = { identity: string; changedAt: number; link?: string }
export type LookAt = (path: string) => Glance

export const lookAtDisk: LookAt = (path) => {
  try {
    const stats = lstatSync(path, { throwIfNoEntry: false })
    if (!stats) return { identity: 'missing', changedAt: 0 }
    const identity = `${stats.dev}:${stats.ino}:${stats.mode & 0o170000}`
    return {
      identity,
      changedAt: Math.max(stats.ctimeMs, stats.mtimeMs),
      ...(stats.isSymbolicLink() && { link: readlinkSync(path) }),
    }
  } catch (error) {
    return { identity: `closed ${String(error)}`, changedAt: 0 }
  }
}

/** Everything that a disk's answers depended on, each with its state just before. */
export type Proof = ReadonlyMap<string, { isListed: boolean; stamp: string }>

/** The contents of a folder matter only if it was listed. */
const stampOf = ({ changedAt, identity, link }: Glance, isListed: boolean) => JSON.stringify([identity, link, isListed ? changedAt : 0])

export const proofHolds = (proof: Proof, lookAt: LookAt = lookAtDisk): boolean =>
  Array.from(proof).every(([path, { isListed, stamp }]) => stampOf(lookAt(path), isListed) === stamp)

/** Two changes within this time may leave a folder with the same timestamps. */
const UNSETTLED_MS = 2000
/** As many links in a row as operating systems follow. */
const MAX_HOPS = 40

type Recording = { disk?: DiskView; startedAt: number; lookAt?: LookAt; paths?: typeof nodePath.posix }

/** Wraps a disk and records what its answers depend on. This can prove later that the answers would still be the same. */
export function recordingDisk({ disk = thisDisk, lookAt = lookAtDisk, paths = nodePath, startedAt }: Recording) {
  const noted = new Map<string, { isListed: boolean; stamp: string }>()
  let isProvable = true

  const note = (path: string, isListed: boolean) => {
    const glance = lookAt(path)
    if (isListed && glance.changedAt > startedAt - UNSETTLED_MS) isProvable = false
    noted.set(path, { isListed, stamp: stampOf(glance, isListed) })
    return glance
  }
  /** Records the path, each folder above it, and the targets of links among them. */
  const noteWay = (path: string, hops = 0) => {
    for (let at = path; !noted.has(at); at = paths.dirname(at)) {
      const { link } = note(at, false)
      if (link === undefined) continue
      if (hops < MAX_HOPS) noteWay(paths.resolve(paths.dirname(at), link), hops + 1)
      else isProvable = false
    }
  }

  const view: DiskView = {
    exists(path) {
      noteWay(path)
      return disk.exists(path)
    },
    list(folder) {
      noteWay(folder)
      note(folder, true)
      return disk.list(folder)
    },
    makeFolder: disk.makeFolder,
    real(path) {
      noteWay(path)
      const real = disk.real(path)
      if (real !== null) noteWay(real)
      return real
    },
  }
  return { disk: view, proof: (): Proof | undefined => (isProvable ? new Map(noted) : undefined) }
}
