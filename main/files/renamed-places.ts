import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isConflictCopyOf } from '@tesselwick/workspace/lib/files/conflict-copies.ts'
import { findAround, findByIdentity } from '../base/files/found-by-identity.ts'
import { placeByTurns } from '../shell/changes/place-by-turns.ts'
import { followReplaced, identityOf, isSameFileIdentity, type FileIdentity } from '../base/files/identity.ts'

/** How many files and folders to remember. Those opened last are kept. */
const MOST_KNOWN = 2000

/** Many programs, such as sync services, put a file aside for a moment while they bring its next version. */
const PUT_ASIDE_MS = 500

type Renamed = { from: string; to: string }

/** Remembers open files and their folders, and finds them again if another program renamed them. */
export function createRenamedPlaces() {
  const known = new Map<string, FileIdentity>()
  followReplaced(({ is, was }) => {
    for (const [at, identity] of known) if (isSameFileIdentity(identity, was)) known.set(at, is)
  })

  async function remember(file: string): Promise<void> {
    const places = [...foldersAbove(file), file]
    const identities = await Promise.all(places.map((place) => identityOf(place).catch(() => null)))
    // If one is missing, keep what was known before: it is needed to find the folder.
    if (identities.includes(null)) return
    for (const [index, place] of places.entries()) {
      known.delete(place)
      known.set(place, identities[index]!)
    }
    for (const place of known.keys()) {
      if (known.size <= MOST_KNOWN) break
      known.delete(place)
    }
  }

  /**
   * Finds what was renamed: a folder that a path lay in, or the thing that was there. Null if nothing was, or if it isn't beside its old place
   * any more. Give the `file` if another one may have taken the path.
   */
  async function find(at: string, file?: FileIdentity): Promise<Renamed | null> {
    for (const from of [...foldersAbove(at), at]) {
      const [identity, there] = [(from === at && file) || known.get(from), await identityOf(from)]
      if (!identity || isSameFileIdentity(there, identity)) continue
      const isFile = identity.file !== undefined
      // Where disks don't keep when a file was made, another may have its number.
      if (isFile && ((there && !file) || identity.born === undefined)) continue
      const look = () => findByIdentity(identity, { was: from })
      const to = await (isFile ? unlessPutAside(from, look) : look())
      return to === undefined ? null : { from, to }
    }
    return null
  }

  return { find, remember }
}

/** Where agents' commands that still run have taken a file, which they may also have written anew. Undefined if it is where it `was`. */
export const takenByAgents = (file: FileIdentity, was: string): Promise<string | undefined> =>
  unlessPutAside(was, async () => {
    const place = await placeByTurns(file)
    return place !== undefined && place !== was && (await identityOf(place)) ? place : undefined
  })

/**
 * Finds a text that is no longer at its path, and since when, in milliseconds, it was there: a program or sync service may have renamed it by
 * writing it anew. `holdsIt` says whether a file has exactly this text.
 */
export async function findText(was: string, since: number, holdsIt: (place: string) => Promise<boolean>): Promise<string | undefined> {
  const isIt = async (place: string) => {
    if (path.extname(place) !== path.extname(was)) return false
    const found = await lstat(place).catch(() => undefined)
    // What was there before is a copy.
    return found?.isFile() === true && found.ctimeMs >= since && !isKeptAside(place, was) && (await holdsIt(place).catch(() => false))
  }
  return unlessPutAside(was, async () => ((await identityOf(was)) ? undefined : findAround({ was }, isIt)))
}

/** Looks for a file that has left its place. Undefined if that was only to make room for its next version. */
async function unlessPutAside(from: string, look: () => Promise<string | undefined>): Promise<string | undefined> {
  const aside = await look()
  // A sync service may take long to bring the next version.
  if (aside === undefined || isConflictCopyOf(path.basename(aside), path.basename(from))) return undefined
  await pause(PUT_ASIDE_MS)
  const to = await look()
  return to !== undefined && (await identityOf(from)) && isKeptAside(to, from) ? undefined : to
}

/** Whether a program gave the last version of a file this name when it wrote the next one, such as "plan.md~". */
export const isKeptAside = (at: string, original: string): boolean => {
  const [name, was] = [at, original].map((place) => path.basename(place))
  return name.startsWith(was) || isConflictCopyOf(name, was)
}

/** Outermost first. */
function foldersAbove(at: string): string[] {
  const folders: string[] = []
  for (let folder = path.dirname(at); folder !== path.dirname(folder); folder = path.dirname(folder)) folders.unshift(folder)
  return folders
}
