import { lstat } from 'node:fs/promises'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

/** What tells a thing on disk from every other one, also from a later one of its name. */
export type FileIdentity = {
  /** The disk it is on. */
  dev: number
  /** Its number there. */
  ino: string
  /** When it was made, in nanoseconds: a disk gives the number of what was deleted to the next new file. Absent where none is kept. */
  born?: string
}

/** Of what stands at a path, a link itself and not where it leads; null when nothing is there. */
export async function identityOf(at: string): Promise<FileIdentity | null> {
  try {
    const { birthtimeNs, dev, ino } = await lstat(at, { bigint: true })
    return { dev: Number(dev), ino: String(ino), ...(birthtimeNs > 0n && { born: String(birthtimeNs) }) }
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

export const isSameThing = (one: FileIdentity | null, other: FileIdentity | null): boolean =>
  one !== null &&
  other !== null &&
  one.dev === other.dev &&
  one.ino === other.ino &&
  (one.born === undefined || other.born === undefined || one.born === other.born)

/** Whether a thing can take a place: nothing is there, or the thing itself under another spelling of its name. */
export async function isFreeFor(at: string, identity: FileIdentity): Promise<boolean> {
  const there = await identityOf(at)
  return there === null || isSameThing(there, identity)
}

export const isMissing = (error: unknown): boolean => codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR'
