import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { mkdirSync as mkdirHeld } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { mkdirSync, writeFileSync } from '../../../base/files/own-data.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { entriesNow, statsAt } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { lookAt } from '../../paths/look-at.ts'
import { HOOKS, repositoryAround } from '../../paths/repositories.ts'
import { readSmallFile } from '../../paths/small-file.ts'

// Many projects install git hooks whenever their packages are installed, and fail if they can't. So where a program works in a repository that
// it may only read, it sees copies of the folders in which such installers write. Nothing of them reaches git.

/** `info` contains what some installers note about their hooks. */
const COPIED = [HOOKS, 'info']
/** Contains the path of the repository's git folder. */
export const COPY_OF = 'of'
const MOST_BYTES = 1024 * 1024

/** The copies for a program that works in these folders. Its call's other programs get the same. */
export function gitCopiesFor({ gitCopies, leavesNothing, rules }: NativeReach, worksIn: readonly string[]): { at: string; from: string }[] {
  // What git itself starts gets the hooks as they are.
  if (gitCopies === undefined || leavesNothing) return []
  const around = new Set(worksIn.flatMap((folder) => repositoryAround(folder)?.commonDir ?? []))
  const isProtected = (commonDir: string) => reachOf(rules, path.join(commonDir, 'config'), 'write').rule?.keeps === 'repository'
  return [...around].filter(isProtected).flatMap((commonDir) => {
    const copies = path.join(gitCopies, createHash('sha256').update(commonDir).digest('hex').slice(0, 16))
    if (!existsSync(path.join(copies, COPY_OF))) makeCopies(commonDir, copies)
    return COPIED.map((name) => ({ at: path.join(commonDir, name), from: path.join(copies, name) })).filter(({ at }) =>
      lookAt(at)?.isDirectory(),
    )
  })
}

function makeCopies(commonDir: string, copies: string): void {
  for (const name of COPIED) {
    const [from, to] = [path.join(commonDir, name), path.join(copies, name)]
    mkdirSync(to, { recursive: true, mode: 0o700 })
    // Nothing can be mounted in a place that is missing.
    if (!lookAt(from)) makeFolder(commonDir, name)
    for (const entry of entriesNow(from)) copyFile(path.join(from, entry.name), path.join(to, entry.name))
  }
  writeFileSync(path.join(copies, COPY_OF), commonDir)
}

function makeFolder(commonDir: string, name: string) {
  using held = holdJudged(commonDir)
  mkdirHeld(held.at(name))
}

function copyFile(from: string, to: string) {
  try {
    writeFileSync(to, readSmallFile(from, MOST_BYTES), { mode: (statsAt(from)?.mode ?? 0o644) & 0o777 })
  } catch {
    // It is a folder or a link. No installer needs it.
  }
}
