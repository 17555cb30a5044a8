import { lstatSync, mkdirSync, readdirSync, readlinkSync, existsSync } from 'node:fs'
import nodePath from 'node:path'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'

/** The disk as a policy is made from it. */
export type DiskView = {
  exists: (path: string) => boolean
  list: (folder: string) => string[]
  makeFolder: (folder: string) => void
  /** Where a path really is; null where that can't be told. */
  real: (path: string) => string | null
}

export const thisDisk: DiskView = {
  exists: existsSync,
  list: (folder) => readdirSync(folder),
  makeFolder: (folder) => void mkdirSync(folder, { recursive: true }),
  real: (path) => canonicalizeThroughMissing(path),
}

/** What lies at a path, without following it. */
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

/** Everything that the answers of a disk came from, each with how it looked just before. */
export type Proof = ReadonlyMap<string, { isListed: boolean; stamp: string }>

/** What is in a folder matters only where it was listed. */
const stampOf = ({ changedAt, identity, link }: Glance, isListed: boolean) => JSON.stringify([identity, link, isListed ? changedAt : 0])

export const proofHolds = (proof: Proof, lookAt: LookAt = lookAtDisk): boolean =>
  Array.from(proof).every(([path, { isListed, stamp }]) => stampOf(lookAt(path), isListed) === stamp)

/** Within such a time a further change may leave a folder's times as they are. */
const UNSETTLED_MS = 2000
/** As many links in a row as systems follow. */
const MAX_HOPS = 40

type Recording = { disk?: DiskView; startedAt: number; lookAt?: LookAt; paths?: typeof nodePath.posix }

/** A disk that answers as the given one does, and can prove later that it would answer the same again. */
export function recordingDisk({ disk = thisDisk, lookAt = lookAtDisk, paths = nodePath, startedAt }: Recording) {
  const noted = new Map<string, { isListed: boolean; stamp: string }>()
  let isProvable = true

  const note = (path: string, isListed: boolean) => {
    const glance = lookAt(path)
    if (isListed && glance.changedAt > startedAt - UNSETTLED_MS) isProvable = false
    noted.set(path, { isListed, stamp: stampOf(glance, isListed) })
    return glance
  }
  /** The path, each folder above it, and where the links among them lead. */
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
