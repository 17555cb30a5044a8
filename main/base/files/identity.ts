import { lstatSync, type BigIntStats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'

/** Identifies a thing on disk, and tells it from a later one with the same name. */
export type FileIdentity = z.infer<typeof FileIdentitySchema>
export const FileIdentitySchema = z.object({
  /** The number of its disk. */
  dev: z.number(),
  /** The number of the file on that disk. */
  ino: z.string(),
  /**
   * When it was created, in nanoseconds. Needed because a disk gives the number of a deleted file to the next new one. Absent where the
   * disk doesn't keep it.
   */
  born: z.string().optional(),
  /** Its size, and when it was last written in milliseconds. Absent for a folder. Only for disks whose file numbers don't last. */
  file: z.object({ size: z.number(), written: z.number() }).optional(),
})

/** The identity of the thing at a path; null if nothing is there. A link is not followed. */
export async function identityOf(at: string): Promise<FileIdentity | null> {
  try {
    return identityIn(await lstat(at, { bigint: true }))
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/** The same at once. Never for a disk that may not answer. */
export function identityNow(at: string): FileIdentity | null {
  try {
    return identityIn(lstatSync(at, { bigint: true }))
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

const identityIn = (found: BigIntStats): FileIdentity => ({
  dev: Number(found.dev),
  ino: String(found.ino),
  ...(found.birthtimeNs > 0n && { born: String(found.birthtimeNs) }),
  ...(!found.isDirectory() && { file: { size: Number(found.size), written: Number(found.mtimeMs) } }),
})

export const isSameFileIdentity = (one: FileIdentity | null, other: FileIdentity | null): boolean =>
  one !== null &&
  other !== null &&
  one.dev === other.dev &&
  one.ino === other.ino &&
  (one.born === undefined || other.born === undefined || one.born === other.born)

/** The same for what was noted earlier: a disk gets another number when it is connected again, and some at each start of the computer. */
export const isStillSameFile = (was: FileIdentity, there: FileIdentity | null): boolean =>
  isSameFileIdentity(there && { ...was, dev: there.dev }, there)

type Replaced = { was: FileIdentity; is: FileIdentity }
const followers = new Set<(replaced: Replaced) => void>()

/** Learns when the app has saved a file as a new one. For the person it is still the same file. */
export function followReplaced(follower: (replaced: Replaced) => void): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/** Replaces a file with its next version, and tells everybody who knows the file by its identity. */
export async function keepingTrack<Answer>(at: string, replace: () => Promise<Answer>): Promise<Answer> {
  const was = await identityOf(at)
  const answer = await replace()
  const is = was && (await identityOf(at))
  if (is) followers.forEach((follower) => follower({ is, was }))
  return answer
}

/** Whether a thing can take a place: nothing is there, or only the thing itself under another spelling of its name. */
export async function isFreeFor(at: string, identity: FileIdentity): Promise<boolean> {
  const there = await identityOf(at)
  return there === null || isSameFileIdentity(there, identity)
}

export const isMissing = (error: unknown): boolean => codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR'
