import { accessSync, constants, statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { namesIn } from '@tesselwick/workspace/lib/files/names-in.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

/** Why this account can't use a folder or file: the disk is read-only, another account owns it, or its permissions forbid it. */
export type ShutPlace = { path: string; reason: 'locked' | 'foreign' | 'denied'; isRoots: boolean }

type Looks = {
  /** Returns the owner's id, whether this is a folder, and the error code if it can't be read or written. */
  look: (place: string) => { owner: number; isFolder: boolean; code?: string } | undefined
  account: number | undefined
}
const here = (): Looks => ({ look: lookAt, account: process.getuid?.() })

/**
 * Returns the first place in one of the app's folders that this account can't read and write, searched to the given depth. Inside the
 * folder, only files of other accounts count, because the app makes some of its own files read-only.
 */
export function shutPlaceIn(folder: string, levels: number, { look, account }: Looks = here()): ShutPlace | undefined {
  const shutAt = (place: string, level: number): ShutPlace | undefined => {
    const found = look(place)
    if (!found) return undefined
    const { code, isFolder, owner } = found
    const isForeign = account !== undefined && owner !== account
    if (code !== undefined && (isForeign || level === 0))
      return { path: place, reason: code === 'EROFS' ? 'locked' : isForeign ? 'foreign' : 'denied', isRoots: owner === 0 }
    if (!isFolder || level === levels) return undefined
    for (const name of namesIn(place)) {
      const shut = shutAt(path.join(place, name), level + 1)
      if (shut) return shut
    }
    return undefined
  }
  return shutAt(folder, 0)
}

/** Returns the first of several places that this account can't use. */
export function firstShut(places: string[]): ShutPlace | undefined {
  for (const place of places) {
    const shut = shutPlaceIn(place, 0)
    if (shut) return shut
  }
  return undefined
}

function lookAt(place: string) {
  const found = statOf(place)
  if (!found) return undefined
  const isFolder = found.isDirectory()
  try {
    // Files needn't be writable, because they can be replaced if their folder is writable.
    accessSync(place, isFolder ? constants.R_OK | constants.W_OK | constants.X_OK : constants.R_OK)
    return { owner: found.uid, isFolder }
  } catch (error) {
    return { owner: found.uid, isFolder, code: codeOf(error) }
  }
}

function statOf(place: string) {
  try {
    return statSync(place, { throwIfNoEntry: false })
  } catch {
    // The link leads in a circle or into a closed folder. Whoever needs its target will report that.
    return undefined
  }
}

/**
 * Explains for the terminal what is wrong with the first folder and what to do. Suggests a command only for places in the person's home,
 * because others may belong to the system.
 */
export function describeShutFolder({ isRoots, path: place, reason }: ShutPlace, folders: string[], home: string = homedir()): string {
  if (reason === 'locked') return `${folders[0]} is on a read-only disk. Make the disk writable, then start again.`
  const what = reason === 'denied' ? `${place} is closed to you` : `${place} belongs to ${isRoots ? 'root' : 'another account'}`
  if (!folders.every((folder) => isBelow(home, folder))) return `${what}. Get access to it, then start again.`
  const command = reason === 'denied' ? 'chmod -R u+rwX' : 'sudo chown -R "$USER"'
  return `${what}. Fix that, then start again: ${command} ${folders.map(shellQuoted).join(' ')}`
}

/** Whether this account may create files in a folder. */
export function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK | constants.X_OK)
    return true
  } catch {
    return false
  }
}
