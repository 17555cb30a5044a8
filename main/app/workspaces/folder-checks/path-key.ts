import { realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { comparedPath, isAtOrIn, wayBelow } from '@tesselwick/shared/host-path-within.ts'

type Lookup = (file: string) => { dev: number | bigint; ino: number | bigint }
type Volumes = {
  lookUp: Lookup
  /** What the system's own volumes do. */
  systemFoldsCase: boolean
  known: Map<number | bigint, boolean>
}
const volumes: Volumes = {
  // Inode numbers of Windows do not fit into a plain number.
  lookUp: (file) => statSync(file, { bigint: true }),
  systemFoldsCase: process.platform === 'darwin' || process.platform === 'win32',
  known: new Map(),
}

/** The path in the form in which two spellings of one place are equal: links resolved, case folded where the volume folds it. */
export function pathKey(spelled: string): string {
  const whole = path.resolve(spelled)
  const missing: string[] = []
  for (let existing = whole; ; existing = path.dirname(existing)) {
    try {
      const real = realpathSync.native(existing)
      const key = path.join(real, ...missing)
      return ignoresCase(real) ? key.toLowerCase() : key
    } catch {
      // Not there (yet), or not to be read: its parent tells.
      if (path.dirname(existing) === existing) return whole
      missing.unshift(path.basename(existing))
    }
  }
}

export const isSamePlace = (one: string, other: string) => pathKey(one) === pathKey(other)

/** Whether a folder is at or inside another one, wherever links lead. */
export const isWithin = (inner: string, outer: string) => wayBelow(pathKey(outer), pathKey(inner), path.sep) !== undefined

/** Whether the volume that holds an existing path (with its links resolved) ignores case. */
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
    // There is nothing under the other spelling: the volume keeps case.
  }
  known.set(device, answer)
  return answer
}

const otherCase = (name: string) => (name.toLowerCase() === name ? name.toUpperCase() : name.toLowerCase())

type Spelling = {
  paths: typeof path.posix
  key: (folder: string) => string
  /** Whether one folder is at or inside another. */
  within: (inner: string, outer: string) => boolean
}

/** How a platform spells and compares paths, without a look at its disk. */
export function spelling(platform: NodeJS.Platform): Spelling {
  const paths = platform === 'win32' ? path.win32 : path.posix
  const key = (folder: string) => comparedPath(paths.resolve(folder), platform)
  return { paths, key, within: (inner, outer) => isAtOrIn(paths.resolve(outer), paths.resolve(inner), platform) }
}
