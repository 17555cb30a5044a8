import { realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { comparedPath, isAtOrIn, wayBelow } from '@tesselwick/shared/host-path-within.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'

type Lookup = (file: string) => { dev: number | bigint; ino: number | bigint }
type Volumes = {
  lookUp: Lookup
  /** Whether the system's own disks ignore case. */
  systemFoldsCase: boolean
  known: Map<number | bigint, boolean>
}
const volumes: Volumes = {
  // Uses bigint, because inode numbers on Windows are too large for a plain number.
  lookUp: (file) => statSync(file, { bigint: true }),
  systemFoldsCase: process.platform === 'darwin' || process.platform === 'win32',
  known: new Map(),
}

/**
 * Returns a form of the path that is equal for every spelling of the same place. Links are resolved, and case is ignored if the disk
 * ignores it. A disk that doesn't answer isn't looked at.
 */
export function pathKey(spelled: string): string {
  const whole = path.resolve(spelled)
  if (isOnSilentDisk(whole)) return comparedPath(whole, process.platform)
  const missing: string[] = []
  for (let existing = whole; ; existing = path.dirname(existing)) {
    try {
      const real = realpathSync.native(existing)
      const key = path.join(real, ...missing)
      return ignoresCase(real) ? key.toLowerCase() : key
    } catch {
      // The path doesn't exist yet or can't be read, so use its parent.
      if (path.dirname(existing) === existing) return whole
      missing.unshift(path.basename(existing))
    }
  }
}

export const isSamePlace = (one: string, other: string) => pathKey(one) === pathKey(other)

/** Whether a folder is the same as or inside another one, after resolving links. */
export const isWithin = (inner: string, outer: string) => wayBelow(pathKey(outer), pathKey(inner), path.sep) !== undefined

/** Whether the disk with this existing, resolved path ignores case. */
export function ignoresCase(existing: string, { lookUp, systemFoldsCase, known }: Volumes = volumes): boolean {
  let probe = existing
  while (otherCase(path.basename(probe)) === path.basename(probe)) {
    if (path.dirname(probe) === probe) return systemFoldsCase
    probe = path.dirname(probe)
  }
  const parent = path.dirname(probe)
  let device: number | bigint
  try {
    device = lookUp(parent).dev
  } catch {
    return systemFoldsCase
  }
  const before = known.get(device)
  if (before !== undefined) return before
  let answer = false
  try {
    const [found, respelled] = [lookUp(probe), lookUp(path.join(parent, otherCase(path.basename(probe))))]
    answer = found.dev === respelled.dev && found.ino === respelled.ino
  } catch {
    // Nothing exists under the other spelling, so the disk distinguishes case.
  }
  known.set(device, answer)
  return answer
}

const otherCase = (name: string) => (name.toLowerCase() === name ? name.toUpperCase() : name.toLowerCase())

type Spelling = {
  paths: typeof path.posix
  key: (folder: string) => string
  /** Whether one folder is the same as or inside another. */
  within: (inner: string, outer: string) => boolean
}

/** Returns how a platform writes and compares paths, without looking at the disk. */
export function spelling(platform: NodeJS.Platform): Spelling {
  const paths = platform === 'win32' ? path.win32 : path.posix
  const key = (folder: string) => comparedPath(paths.resolve(folder), platform)
  return { paths, key, within: (inner, outer) => isAtOrIn(paths.resolve(outer), paths.resolve(inner), platform) }
}
