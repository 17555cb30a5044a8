import type { Stats } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { fromBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { realPlaceOf } from '../../permissions/rules/reach.ts'
import { changeTimeOf } from '../../base/files/change-time.ts'
import { gitlinksOf } from './gitlinks.ts'
import { lookAt } from './look-at.ts'
import { madeByChats } from './repositories-made.ts'
import { repositoriesNow } from './repositories-search.ts'
import { readSmallFile } from './small-file.ts'

// git starts programs that a repository's settings and hooks name, even if the person only asks for its status, as many prompts do. So only
// the shell's own git command may change the files that git obeys. These include more than settings and hooks. One file can point git to
// other settings, and a broken one can make git ignore the repository and look around it.

/** The folder for a repository's own programs. Even the shell's git command can't change it. */
export const HOOKS = 'hooks'

/**
 * Every program pays for each mount on Linux. Of more repositories, the person's come first, and of these the ones that were made first and
 * those used last, half of each. They are read-only for all programs, and so is always the one in which a program works. The others are
 * watched (`repository-guard.ts`).
 */
const MOST_MOUNTED = 100

type ControlFile = { place: string; isWatched: boolean }

/**
 * The files that git obeys in the repositories in these folders, also in those deep inside, since people sort them into folders. What there was
 * no time to find now will be known the next time.
 */
export function gitControlFilesIn(folders: readonly string[]): ControlFile[] {
  const real = folders.flatMap((folder) => canonicalizeThroughMissing(folder) ?? [])
  const found = repositoriesNow([...new Set(real)]).flatMap(foundAt)
  // Mounts need a name that is text.
  const mounted = process.platform === 'linux' ? mountedOf(found.filter(({ top }) => top.isWellFormed())) : new Set(found)
  const places = new Map<string, boolean>()
  for (const each of found) for (const place of each.places) places.set(place, !mounted.has(each) && places.get(place) !== false)
  const isInside = (place: string): boolean => {
    for (let at = path.dirname(place); path.dirname(at) !== at; at = path.dirname(at)) if (places.has(at)) return true
    return false
  }
  return Array.from(places).flatMap(([place, isWatched]) => (isInside(place) ? [] : { place, isWatched }))
}

function mountedOf(found: readonly Found[]): ReadonlySet<Found> {
  if (found.length <= MOST_MOUNTED) return new Set(found)
  const made = madeByChats()
  const isAgents = ({ places, recordedIn: around }: Found) =>
    [...places, around ?? ''].some((place) => made.some((folder) => isAtOrIn(folder, place)))
  const { agents = [], persons = [] } = Object.groupBy(found, (each) => (isAgents(each) ? 'agents' : 'persons'))
  const chosen = firstAndLatest(persons, MOST_MOUNTED)
  return new Set([...chosen, ...firstAndLatest(agents, MOST_MOUNTED - chosen.length), ...found.filter(({ isLink }) => isLink)])
}

function firstAndLatest(found: readonly Found[], most: number): Found[] {
  const oldest = found.toSorted((one, other) => one.bornAt - other.bornAt)
  const first = oldest.splice(0, Math.ceil(most / 2))
  return [...first, ...oldest.toSorted((one, other) => other.usedAt - one.usedAt).slice(0, most - first.length)]
}

/** Of the files that rules protect in repositories, those that are read-only to every program, wherever it works. */
export const heldForAll = (rules: RuleSet): ReadonlySet<string> => new Set(protectedIn(rules, ({ isWatched }) => !isWatched))

/** Those that a program could change that works in these folders. */
export function watchedFor(rules: RuleSet, worksIn: readonly string[]): ReadonlySet<string> {
  const watched = protectedIn(rules, ({ isWatched }) => isWatched === true)
  const around = watched.length > 0 ? worksIn.flatMap((folder) => repositoryAround(folder) ?? []) : []
  const own = around.flatMap(({ commonDir, gitDir, workTree = gitDir }) => [path.join(workTree, '.git'), gitDir, commonDir])
  return new Set(watched.filter((place) => !own.some((each) => isAtOrIn(place, each) || isAtOrIn(each, place))))
}

const protectedIn = (rules: RuleSet, isMeant: (rule: Rule) => boolean) =>
  rules.rules.flatMap((rule) => (rule.keeps === 'repository' && isMeant(rule) ? (realPlaceOf(rules, rule) ?? []) : []))

/** `recordedIn` is the `.git` folder of the repository that names an empty folder for another one. */
type Found = { top: string; places: string[]; bornAt: number; usedAt: number; isLink?: boolean; recordedIn?: string }

/** The files that git obeys in the repository at the top of a folder, and in those that it records inside. */
export const gitControlFilesAt = (top: string): string[] => foundAt(top).flatMap(({ places }) => places)

/** The last results, valid until something else is directly in the `.git` folder. */
const known = new Map<string, { changedAt: number; found: Found[] }>()

/** What protects the repository at the top of a folder, and those that it records inside, since git asks for their status too. */
function foundAt(top: string): Found[] {
  const entry = lookAt(path.join(top, '.git'))
  const before = known.get(top)
  const changedAt = entry && changeTimeOf(entry)
  if (before && before.changedAt === changedAt) return before.found
  const found = lookFor(top, entry)
  // What is recorded inside can change by itself, and so can the folder that a file names.
  if (changedAt !== undefined && entry?.isDirectory() && found.length === 1) known.set(top, { changedAt, found })
  else known.delete(top)
  return found
}

function lookFor(top: string, entry: Stats | undefined): Found[] {
  const own = path.join(top, '.git')
  const repository = repositoryAt(top)
  if (entry) {
    const places = [...new Set([own, ...(repository ? [repository.gitDir, repository.commonDir] : [])])]
    return [{ top, places, ...timesOf(entry), isLink: entry.isSymbolicLink() }, ...(repository ? recordedIn(top, repository) : [])]
  }
  // Others push to a bare repository, and nobody asks for its status.
  return repository ? [{ top, places: ['config', HOOKS].map((name) => path.join(top, name)), ...timesOf(lookAt(top)) }] : []
}

/** Programs can set when something was modified, but neither of these. */
const timesOf = (stats: Stats | undefined) => ({ bornAt: stats?.birthtimeMs ?? 0, usedAt: stats?.ctimeMs ?? 0 })

const recordedIn = (top: string, { gitDir }: Repository): Found[] =>
  gitlinksOf(gitDir).flatMap((link) => {
    const folder = path.join(top, link)
    const stats = lookAt(folder)
    if (!stats?.isDirectory() || !isAtOrIn(top, folder)) return []
    const inside = foundAt(folder)
    // An agent must not fill the empty folder of a submodule either.
    return inside.length > 0 ? inside : [{ top: folder, places: [path.join(folder, '.git')], ...timesOf(stats), recordedIn: gitDir }]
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
  const named = entry.isFile() ? NAMED.exec(textOf(own))?.[1] : undefined
  const isPlain = named !== undefined && !BACK_OUT.test(named)
  const found = entry.isDirectory() ? gitFolder(own) : isPlain ? gitFolder(path.resolve(top, named)) : undefined
  return found && { ...found, workTree: top }
}

/** All that git takes for the path in a `.git` file. */
const NAMED = /^gitdir: ([^\r\n]+)[\r\n]*$/
/** If the name before `..` is a link, git comes out somewhere else than the text says. */
const BACK_OUT = /(?:^|[\\/])(?!\.\.?[\\/])[^\\/]+[\\/](?:.*[\\/])?\.\.(?:[\\/]|$)/s
/**
 * How git itself writes `commondir` for a worktree. It would obey any other path, too, and a link or a long file. An agent's own folder could
 * come that way with further settings for the person's repository.
 */
const AROUND = /^(\.\.(?:\/\.\.)*)\n?$/

export function gitFolder(gitDir: string): Repository | undefined {
  const sharing = path.join(gitDir, 'commondir')
  const shared = lookAt(sharing) ? AROUND.exec(textOf(sharing))?.[1] : '.'
  if (shared === undefined) return undefined
  const commonDir = path.resolve(gitDir, shared)
  const isReal = lookAt(path.join(gitDir, 'HEAD'))?.isFile() && lookAt(path.join(commonDir, 'objects'))?.isDirectory()
  return isReal && [...new Set([gitDir, commonDir])].every((folder) => canonicalizeThroughMissing(folder) === folder)
    ? { gitDir, commonDir }
    : undefined
}

function textOf(file: string): string {
  try {
    return fromBytes(readSmallFile(file, MOST_TEXT_BYTES))
  } catch {
    return ''
  }
}
const MOST_TEXT_BYTES = 64 * 1024
