import { chmod, lstat } from 'node:fs/promises'
import path from 'node:path'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { z } from 'zod'
import { identityOf, isSameThing } from '../actions/identity.ts'
import { PLACING_PREFIX, UNDONE_PREFIX } from '../actions/passing-names.ts'
import { workOnTree } from './tree-work.ts'

/** How the names begin of what placing and undo leave on disk, should the app end while they work. */
const PREFIXES = { staging: PLACING_PREFIX, undone: UNDONE_PREFIX } as const

const LeftoverSchema = z.object({
  /** Of what an undo set aside; a copy has none before it is made. */
  identity: z.object({ dev: z.number(), ino: z.string(), born: z.string().optional() }).nullable(),
  /** A copy of something that is still in its place, or one that an undo took away. */
  kind: z.enum(['staging', 'undone']),
  path: z.string(),
  /** Who works on it: several processes can share one record. */
  process: z.string().optional(),
})
export const LeftoversSchema = z.array(LeftoverSchema)
export type Leftover = z.infer<typeof LeftoverSchema>

/** The record of them. It is on disk before a passing name is. */
export type Leftovers = {
  add(...added: Omit<Leftover, 'process'>[]): void
  remove(...paths: string[]): void
  all(): readonly Leftover[]
}

/** Where the record is kept. `change` reads and writes it with nobody in between. */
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
      if (own.length) change((before) => [...before, ...own])
    },
    remove(...paths) {
      const gone = new Set(paths)
      if (gone.size) change((before) => before.filter((one) => !gone.has(one.path)))
    },
    all: read,
  }
}

type FinishServices = {
  identity?: typeof identityOf
  trash: (at: string) => Promise<unknown>
}

/** Finishes what processes left that have ended, before this one places anything. */
export async function finishLeftovers(leftovers: Leftovers, { identity = identityOf, trash }: FinishServices): Promise<void> {
  for (const left of leftovers.all()) {
    if (left.process && runningPid(left.process) !== undefined) continue
    try {
      if (path.basename(left.path).startsWith(PREFIXES[left.kind])) {
        const there = await identity(left.path)
        // Its disk was pulled out, it may be, and brings it back.
        if (!there && !(await identity(path.dirname(left.path)))) continue
        if (there && left.kind === 'staging') await removeStaging(left.path)
        // What lies there now may be something else, and the person's.
        else if (there && isSameThing(there, left.identity)) await trashCopy(left.path, trash)
      }
      leftovers.remove(left.path)
    } catch {
      // Its disk may only be read, or the system has no trash now. The next start tries again.
    }
  }
}

/** Moves a copy that the app made to the trash. One of a folder that may not be changed would stay where it is. */
export async function trashCopy(at: string, trash: (at: string) => Promise<unknown>): Promise<void> {
  const found = await lstat(at)
  const isFixed = found.isDirectory() && !(found.mode & OWNER_MAY_WRITE)
  if (isFixed) await chmod(at, found.mode | OWNER_MAY_WRITE)
  try {
    await trash(at)
  } catch (error) {
    if (isFixed) await chmod(at, found.mode)
    throw error
  }
}
const OWNER_MAY_WRITE = 0o200

/** Removes a copy that did not get its name, with everything in it. */
export async function removeStaging(at: string): Promise<void> {
  if (!path.basename(at).startsWith(PLACING_PREFIX)) throw new Error(`Not a staging copy: ${at}`)
  await workOnTree('remove', { at })
}
