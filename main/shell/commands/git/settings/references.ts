import { existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import type { Repository } from '../../../paths/repositories.ts'
import { readSmallFile } from '../../../paths/small-file.ts'
import { settingsIn } from './settings-text.ts'

/** A branch as git's settings name it. The remote `.` is the repository itself. */
export type Upstream = { remote: string; merge: string }

const HEADS = 'refs/heads/'
const MOST_PACKED_BYTES = 100 * 1024 * 1024

/** Whether a branch, tag or the like exists, without starting git. */
export function hasReference({ commonDir }: Repository, name: string): boolean {
  if (existsSync(path.join(commonDir, 'reftable'))) return true
  if (lstatSync(path.join(commonDir, name), { throwIfNoEntry: false })?.isFile()) return true
  try {
    return readSmallFile(path.join(commonDir, 'packed-refs'), MOST_PACKED_BYTES).includes(` ${name}\n`)
  } catch {
    // Nothing was packed yet.
    return false
  }
}

export const hasBranch = (repository: Repository, name: string): boolean => hasReference(repository, HEADS + name)

/** The branch that is checked out; undefined if there is none. */
export function currentBranch({ gitDir }: Repository): string | undefined {
  return /^ref: refs\/heads\/(.+)/.exec(readSmallFile(path.join(gitDir, 'HEAD'), 4096).toString('utf8'))?.[1]
}

export function remotesIn(settings: string): string[] {
  const names = settingsIn(settings).map(({ key }) => /^remote\.([^]+)\.(?:push)?url$/.exec(key)?.[1])
  return [...new Set(names.filter((name) => name !== undefined))]
}

/** The branch that a word like `origin/main` stands for, if it is one that can be tracked. */
export function upstreamNamed(repository: Repository, settings: string, word: string): Upstream | undefined {
  const short = word.replace(/^refs\/remotes\/|^remotes\//, '')
  const remote = remotesIn(settings).find((name) => short.startsWith(`${name}/`) && hasReference(repository, `refs/remotes/${short}`))
  if (remote !== undefined) return { remote, merge: HEADS + short.slice(remote.length + 1) }
  const local = branchName(word)
  return hasBranch(repository, local) ? { remote: '.', merge: HEADS + local } : undefined
}

export const branchName = (word: string): string => (word.startsWith(HEADS) ? word.slice(HEADS.length) : word)
