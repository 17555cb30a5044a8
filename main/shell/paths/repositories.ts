import { lstatSync, statSync, type Stats } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { canonicalizeThroughMissing, entriesNow } from '../../permissions/places/host-paths.ts'
import { gitlinksOf } from './gitlinks.ts'
import { readSmallFile } from './small-file.ts'

// git starts programs that a repository's settings and hooks name, even if the person only asks for its status, as many prompts do. So only
// the shell's own git command may change the files that git obeys. These include more than settings and hooks. One file can point git to
// other settings, and a broken one can make git ignore the repository and look around it.

/** The folder for a repository's own programs. Even the shell's git command can't change it. */
export const HOOKS = 'hooks'

/**
 * Each repository costs every program two mounts. If there are more, the oldest are protected and those used last, this many of each. An agent
 * could make many to push the person's out, but none that is older.
 */
const MOST_REPOSITORIES = 50

/** How many folders to search for repositories at each depth, and how deep. Every command waits for this. */
const MOST_FOLDERS = 150
const MOST_LEVELS = 8
/** The same inside of a repository, in which there can be others that it ignores. */
const MOST_FOLDERS_INSIDE = 100
const MOST_LEVELS_INSIDE = 4
/** How many folders that a command has just made are searched at each depth. */
const MOST_NEW = 5000

/**
 * The files that git obeys in the repositories in these folders. Repositories can also be one level down or deeper, since people sort them
 * into folders.
 */
export function gitControlFilesIn(folders: readonly string[]): string[] {
  const found = Array.from(searchFolders(folders)).flatMap(([at, { isPlain }]) => (isPlain ? [] : foundAt(at)))
  const places = [...new Set(heldOf(found).flatMap((each) => each.places))]
  return places.filter((place) => !places.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

/**
 * The folders in which to look for repositories, by path. At each depth, the oldest come first, so that an agent can't hide a repository
 * behind many new ones. With the result of an earlier search, also finds what is new since then.
 */
export function searchFolders(folders: readonly string[], earlier?: Search): Search {
  const search = new Map<string, Looked>()
  let level: Waiting[] = folders.map((at) => ({ at, bornAt: 0, inside: 0, isNew: false }))
  for (let depth = 0; depth <= MOST_LEVELS && level.length > 0; depth++) {
    const below: Waiting[] = []
    // Everything directly in the given folders is searched.
    for (const { at, inside, isNew } of depth < 2 ? level : chosenOf(level)) {
      const folder = search.has(at) ? undefined : lookInto(at)
      if (!folder) continue
      search.set(at, { folder, isNew, isPlain: folder.isPlain })
      const within = inside > 0 || !folder.isPlain ? inside + 1 : 0
      if (within > MOST_LEVELS_INSIDE) continue
      const before = earlier?.get(at)?.folder
      const known = before && before !== folder ? new Set(before.folders.map(identityOf)) : undefined
      for (const each of folder.folders) below.push({ ...each, inside: within, isNew: isNew || known?.has(identityOf(each)) === false })
    }
    level = below
  }
  return search
}

/** `isPlain` folders contain no repository. */
type Looked = { folder: Folder; isNew: boolean; isPlain: boolean }
type Search = ReadonlyMap<string, Looked>
type Subfolder = { at: string; bornAt: number }
/** `inside` counts the levels below the top of a repository. */
type Waiting = Subfolder & { inside: number; isNew: boolean }

const identityOf = ({ at, bornAt }: Subfolder) => `${bornAt} ${at}`

function chosenOf(level: readonly Waiting[]): Waiting[] {
  const {
    inside = [],
    made = [],
    outside = [],
  } = Object.groupBy(level, (each) => (each.isNew ? 'made' : each.inside > 0 ? 'inside' : 'outside'))
  return [...oldestOf(outside, MOST_FOLDERS), ...oldestOf(inside, MOST_FOLDERS_INSIDE), ...made.slice(0, MOST_NEW)]
}

const oldestOf = <Each extends { bornAt: number }>(all: readonly Each[], most: number): readonly Each[] =>
  all.length > most ? all.toSorted((one, other) => one.bornAt - other.bornAt).slice(0, most) : all

function heldOf(found: readonly Found[]): readonly Found[] {
  if (found.length <= MOST_REPOSITORIES) return found
  const oldest = oldestOf(found, MOST_REPOSITORIES)
  const latest = found.toSorted((one, other) => other.usedAt - one.usedAt).slice(0, MOST_REPOSITORIES)
  return [...new Set([...oldest, ...latest])]
}

type Folder = { changedAt: bigint; folders: Subfolder[]; isPlain: boolean }
/** The contents of each folder, valid until its change time differs. Agents can set a folder's modification time, but not this one. */
const known = new Map<string, Folder>()
const MOST_KNOWN = 5000

function lookInto(folder: string): Folder | undefined {
  try {
    const changedAt = statSync(folder, { bigint: true }).ctimeNs
    const before = known.get(folder)
    if (before?.changedAt === changedAt) return before
    const entries = entriesNow(folder)
    const found: Folder = {
      changedAt,
      folders: entries.flatMap((entry) => {
        const at = path.join(folder, entry.name)
        return entry.isDirectory() && !HOLDS_NONE.test(at) ? { at, bornAt: lookAt(at)?.birthtimeMs ?? 0 } : []
      }),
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

type Found = { places: string[]; bornAt: number; usedAt: number }

/** The files that git obeys in the repository at the top of a folder, and in those that it records inside. */
export const gitControlFilesAt = (top: string): string[] => foundAt(top).flatMap(({ places }) => places)

/** What protects the repository at the top of a folder, and those that it records inside, since git asks for their status too. */
function foundAt(top: string): Found[] {
  const own = path.join(top, '.git')
  const entry = lookAt(own)
  const repository = repositoryAt(top)
  if (entry) {
    const places = [...new Set([own, ...(repository ? [repository.gitDir, repository.commonDir] : [])])]
    return [{ places, ...timesOf(entry) }, ...(repository ? recordedIn(top, repository) : [])]
  }
  // Others push to a bare repository, and nobody asks for its status.
  return repository ? [{ places: ['config', HOOKS].map((name) => path.join(top, name)), ...timesOf(lookAt(top)) }] : []
}

const timesOf = (stats: Stats | undefined) => ({ bornAt: stats?.birthtimeMs ?? 0, usedAt: stats?.mtimeMs ?? 0 })

const recordedIn = (top: string, { gitDir }: Repository): Found[] =>
  gitlinksOf(gitDir).flatMap((link) => {
    const folder = path.join(top, link)
    const stats = lookAt(folder)
    if (!stats?.isDirectory() || !isAtOrIn(top, folder)) return []
    const inside = foundAt(folder)
    // An agent must not fill the empty folder of a submodule either.
    return inside.length > 0 ? inside : [{ places: [path.join(folder, '.git')], ...timesOf(stats) }]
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
