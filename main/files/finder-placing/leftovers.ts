import { chmod, lstat } from 'node:fs/promises'
import path from 'node:path'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { awayMounts, mountOf } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { renameExclusive } from '../actions/exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameFileIdentity } from '../../base/files/identity.ts'
import { PLACING_PREFIX, UNDONE_PREFIX } from '../../base/files/passing-names.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { numberedName, splitName } from './names.ts'
import { workOnTree } from './tree-work.ts'

/** Prefixes of the files that placing and undo leave on disk if the app ends while they work. */
const PREFIXES = { replaced: PLACING_PREFIX, staging: PLACING_PREFIX, undone: UNDONE_PREFIX } as const

const LeftoverSchema = z.object({
  /** Identifies what an undo set aside. Null for a copy, which is recorded before it exists. */
  identity: z.object({ dev: z.number(), ino: z.string(), born: z.string().optional() }).nullable(),
  /**
   * `staging` is a copy of something that is still in its place, `undone` a copy that an undo took away, and `replaced` the person's own thing,
   * set aside until another one has its place.
   */
  kind: z.enum(['replaced', 'staging', 'undone']),
  path: z.string(),
  /** Where something that is being replaced was. */
  place: z.string().optional(),
  /** The process that works on it. Several processes can share one record. */
  process: z.string().optional(),
})
export const LeftoversSchema = z.array(LeftoverSchema)
export type Leftover = z.infer<typeof LeftoverSchema>

/** The record of unfinished files. An entry is on disk before the file that it names, and replaces an earlier one of the same path. */
export type Leftovers = {
  add(...added: Omit<Leftover, 'process'>[]): void
  remove(...paths: string[]): void
  /** Nobody works on it any more, but it couldn't be removed. */
  giveUp(path: string): void
  all(): readonly Leftover[]
}

/** Where the record is kept. `change` reads and writes it as one step. */
export type LeftoversStore = {
  read: () => readonly Leftover[]
  change: (change: (before: readonly Leftover[]) => Leftover[]) => void
}

export function createLeftovers({ change, read }: LeftoversStore): Leftovers {
  let mark: string | undefined
  return {
    add(...added) {
      mark ??= processMark()
      const own = added.map((one) => ({ ...one, process: mark }))
      const paths = new Set(own.map(({ path }) => path))
      if (own.length) change((before) => [...before.filter((one) => !paths.has(one.path)), ...own])
    },
    remove(...paths) {
      const gone = new Set(paths)
      if (gone.size) change((before) => before.filter((one) => !gone.has(one.path)))
    },
    giveUp: (path) => change((before) => before.map((one) => (one.path === path ? { ...one, process: undefined } : one))),
    all: read,
  }
}

const isUnderWay = ({ process }: Leftover) => process !== undefined && runningPid(process) !== undefined

/** Whether something is being copied to one of the places, or into them. Removes unfinished copies there that were given up. */
export async function isBeingFilled(isThere: (copy: string) => boolean, leftovers: Leftovers): Promise<boolean> {
  const copies = leftovers.all().filter(({ kind, path: at }) => kind === 'staging' && isThere(at))
  if (copies.some(isUnderWay)) return true
  for (const copy of copies) {
    // If this fails, the next start tries again.
    await removeStaging(copy.path).then(
      () => leftovers.remove(copy.path),
      () => {},
    )
  }
  return false
}

type FinishServices = {
  identity?: typeof identityOf
  trash: MoveToTrash
}

/** Cleans up after processes that have ended. Call it before this process places anything. */
export async function finishLeftovers(leftovers: Leftovers, { identity = identityOf, trash }: FinishServices): Promise<void> {
  for (const left of leftovers.all()) {
    if (isUnderWay(left)) continue
    try {
      if (path.basename(left.path).startsWith(PREFIXES[left.kind])) {
        const there = await identity(left.path)
        // The disk may have been unplugged, and may come back with the file.
        if (!there && !(await identity(path.dirname(left.path)))) continue
        if (there && left.kind === 'staging') await removeStaging(left.path)
        else if (there && left.kind === 'replaced') await putBack(left.path, left.place ?? left.path)
        // Another thing of the person's may lie there now.
        else if (there && isSameFileIdentity(there, left.identity)) await trashCopy(left.path, trash)
      }
      leftovers.remove(left.path)
    } catch {
      // The disk may be read-only, or the trash unavailable. The next start tries again.
    }
  }
}

/** Gives what was set aside its name again. If something else has that by now, both stay. */
async function putBack(aside: string, place: string): Promise<void> {
  const { extension, stem } = splitName(path.basename(place), (await lstat(aside)).isDirectory())
  for (let number = 1; ; number++) {
    const target = number === 1 ? place : path.join(path.dirname(place), numberedName(stem, number) + extension)
    try {
      return await renameExclusive(aside, target, 'restored')
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
  }
}

/** Moves a copy that the app made to the trash. A copied folder that is read-only is made writable first, or it would stay. */
export const trashCopy = (copy: string, trash: MoveToTrash): Promise<void> =>
  atPersonsPlace(copy, async (thing) => {
    const found = await lstat(thing.at)
    const isFixed = found.isDirectory() && !(found.mode & OWNER_MAY_WRITE)
    if (isFixed) await chmod(thing.at, found.mode | OWNER_MAY_WRITE)
    try {
      await trash(thing)
    } catch (error) {
      if (isFixed) await chmod(thing.at, found.mode)
      throw error
    }
  })
/** The system's own move to the trash. */
export type MoveToTrash = (thing: Place) => Promise<unknown>
const OWNER_MAY_WRITE = 0o200

/** Removes a copy that didn't get its name, with everything in it. Throws if it may come back with a disk that was unplugged. */
export async function removeStaging(at: string): Promise<void> {
  if (!path.basename(at).startsWith(PLACING_PREFIX)) throw new Error(`Not a staging copy: ${at}`)
  await workOnTree('remove', { at })
  if (mountOf(at, awayMounts())) throw new Error(`The disk of ${at} isn't connected`)
}
