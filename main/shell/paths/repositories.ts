import { lstatSync, readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { gitlinksOf } from './gitlinks.ts'
import { readSmallFile } from './small-file.ts'

// git starts programs that a repository's settings and hooks name, even if the person only asks for its status, as many prompts do. So only
// the shell's own git command may change the files that git obeys. These include more than settings and hooks. One file can point git to
// other settings, and a broken one can make git ignore the repository and look around it.

/** The folder for a repository's own programs. Even the shell's git command can't change it. */
export const HOOKS = 'hooks'

/** Each repository costs every program two mounts. If there are more, the ones used last are protected. */
const MOST_REPOSITORIES = 30

/** How many folders to search for repositories further down. Every command waits for this. */
const MOST_FOLDERS = 300

/**
 * The files that git obeys in the repositories in these folders. Repositories can also be one level down or deeper, since people sort them
 * into folders. The nearest ones are found first.
 */
export function gitControlFilesIn(folders: readonly string[]): string[] {
  const tops = new Set(folders.flatMap((folder) => [folder, ...(lookInto(folder)?.folders ?? [])]))
  const found: Found[] = []
  const [given, nearest] = [new Set(folders), tops.size]
  let looked = 0
  // Folders added during the loop come last.
  for (const top of tops) {
    if (looked++ >= Math.max(nearest, MOST_FOLDERS)) break
    const inside = HOLDS_NONE.test(top) ? undefined : lookInto(top)
    const repositories = inside?.isPlain ? [] : foundAt(top)
    if (repositories.length > 0) found.push(...repositories)
    else if (!given.has(top)) for (const folder of inside?.folders ?? []) tops.add(folder)
  }
  const held = found.length > MOST_REPOSITORIES ? found.toSorted((one, other) => other.usedAt - one.usedAt) : found
  const places = [...new Set(held.slice(0, MOST_REPOSITORIES).flatMap((each) => each.places))]
  return places.filter((place) => !places.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

type Folder = { changedAt: bigint; folders: string[]; isPlain: boolean }
/** The contents of each folder, valid until its change time differs. Agents can set a folder's modification time, but not this one. */
const known = new Map<string, Folder>()
const MOST_KNOWN = 5000

function lookInto(folder: string): Folder | undefined {
  try {
    const changedAt = statSync(folder, { bigint: true }).ctimeNs
    const before = known.get(folder)
    if (before?.changedAt === changedAt) return before
    const entries = readdirSync(folder, { withFileTypes: true })
    const found: Folder = {
      changedAt,
      folders: entries.flatMap((entry) => (entry.isDirectory() ? path.join(folder, entry.name) : [])),
      isPlain: !entries.some(({ name }) => name === '.git' || name === 'HEAD'),
    }
    if (known.size >= MOST_KNOWN) known.clear()
    known.set(folder, found)
    return found
  } catch {
    // It is missing or can't be listed.
    return undefined
  }
}

/** Hidden folders and installed packages, in which nobody keeps repositories. */
const HOLDS_NONE = /[\\/](?:\.[^\\/]*|node_modules)$/

type Found = { places: string[]; usedAt: number }

/** The files that git obeys in the repository at the top of a folder, and in those that it records inside. */
export const gitControlFilesAt = (top: string): string[] => foundAt(top).flatMap(({ places }) => places)

/** What protects the repository at the top of a folder, and those that it records inside, since git asks for their status too. */
function foundAt(top: string): Found[] {
  const own = path.join(top, '.git')
  const entry = lookAt(own)
  const repository = repositoryAt(top)
  if (entry) {
    const places = [...new Set([own, ...(repository ? [repository.gitDir, repository.commonDir] : [])])]
    return [{ places, usedAt: entry.mtimeMs }, ...(repository ? recordedIn(top, repository) : [])]
  }
  // Others push to a bare repository, and nobody asks for its status.
  return repository ? [{ places: ['config', HOOKS].map((name) => path.join(top, name)), usedAt: lookAt(top)?.mtimeMs ?? 0 }] : []
}

const recordedIn = (top: string, { gitDir }: Repository): Found[] =>
  gitlinksOf(gitDir).flatMap((link) => {
    const folder = path.join(top, link)
    const stats = lookAt(folder)
    if (!stats?.isDirectory() || !isAtOrIn(top, folder)) return []
    const inside = foundAt(folder)
    // An agent must not fill the empty folder of a submodule either.
    return inside.length > 0 ? inside : [{ places: [path.join(folder, '.git')], usedAt: stats.mtimeMs }]
  })

export type Repository = {
  /** Contains what belongs to one worktree, such as its `HEAD` and index. */
  gitDir: string
  /** Contains what all worktrees share, such as the settings. */
  commonDir: string
  /** Absent for a bare repository. */
  workTree?: string
}

/** The repository that git finds from a folder. */
export function repositoryAround(folder: string): Repository | undefined {
  for (let at = folder; ; at = path.dirname(at)) {
    const found = repositoryAt(at)
    if (found || lookAt(path.join(at, '.git')) || path.dirname(at) === at) return found
  }
}

/** The repository at the top of a folder. Only real folders count: a link could lead to anything of the person's. */
export function repositoryAt(top: string): Repository | undefined {
  const own = path.join(top, '.git')
  const entry = lookAt(own)
  if (!entry) return gitFolder(top)
  const named = entry.isFile() ? /^gitdir: (.+)/.exec(textOf(own))?.[1] : undefined
  const found = entry.isDirectory() ? gitFolder(own) : named === undefined ? undefined : gitFolder(path.resolve(top, named))
  return found && { ...found, workTree: top }
}

export function gitFolder(gitDir: string): Repository | undefined {
  const shared = textOf(path.join(gitDir, 'commondir')).trim()
  const commonDir = shared ? path.resolve(gitDir, shared) : gitDir
  // Otherwise an agent's own folder could come with further settings for the person's repository.
  if (!isAtOrIn(commonDir, gitDir)) return undefined
  const isReal = lookAt(path.join(gitDir, 'HEAD'))?.isFile() && lookAt(path.join(commonDir, 'objects'))?.isDirectory()
  return isReal && [gitDir, commonDir].every((folder) => canonicalizeThroughMissing(folder) === folder) ? { gitDir, commonDir } : undefined
}

function lookAt(place: string) {
  try {
    return lstatSync(place, { throwIfNoEntry: false })
  } catch {
    // It can't be read.
    return undefined
  }
}

function textOf(file: string): string {
  try {
    return readSmallFile(file, MOST_TEXT_BYTES).toString('utf8')
  } catch {
    return ''
  }
}
const MOST_TEXT_BYTES = 64 * 1024
