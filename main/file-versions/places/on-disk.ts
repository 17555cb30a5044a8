import { lstatSync, type BigIntStats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { FILLED_BY_PROGRAMS } from '../../base/files/filled-by-programs.ts'
import { identityOf } from '../../base/files/identity.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'

/** What is at a place, if anything. There may be a file by now where a folder was around it. */
export function statsAt(place: string): BigIntStats | undefined {
  try {
    return lstatSync(place, { bigint: true, throwIfNoEntry: false })
  } catch (error) {
    if (codeOf(error) === 'ENOTDIR') return undefined
    throw error
  }
}

/** Identifies a file or folder on disk. The id survives a restart, which may change the numbers of the disks. */
export async function idOf(at: string): Promise<string | undefined> {
  const identity = await identityOf(at).catch(() => null)
  if (!identity) return undefined
  const { born, dev, ino } = identity
  return born === undefined ? `${dev}:${ino}` : `${ino}@${born}`
}

/** The real path of a place. If the place itself is a link, that link is not followed. */
export const realPathOfEntry = (hostPath: string): string =>
  path.join(canonicalizeThroughMissing(path.dirname(hostPath)) ?? path.dirname(hostPath), path.basename(hostPath))

/** A hidden folder, such as a repository's `.git`, is undone as a whole or not at all. What programs fill goes with the folder around it. */
export const isUnit = (folder: string): boolean => path.basename(folder).startsWith('.') && !FILLED_BY_PROGRAMS.has(path.basename(folder))

/** The names of what is in a folder. */
export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

/** A place and all folders around it, innermost first. */
export function foldersAround(place: string): string[] {
  const places = [place]
  for (let each = path.dirname(place); each !== places.at(-1); each = path.dirname(each)) places.push(each)
  return places
}
