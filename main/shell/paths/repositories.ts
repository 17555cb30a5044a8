import { lstatSync, readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

// git starts programs that a repository's own settings and hooks name, also when the person only asks for its status, as many prompts do. So
// what git obeys there is changed by the shell's own git command alone. Settings and hooks are not all of that: by a file of its own a
// repository can have them elsewhere, or by a broken one be no repository any more, which has git look around it.

/** The folder of a repository's own programs, which also the shell's git command leaves as it is. */
export const HOOKS = 'hooks'

/** Each costs every program two mounts. Of more, those used last are held. */
const MOST_REPOSITORIES = 30

/** So many folders are looked into for those that lie deeper. Each command waits for it. */
const MOST_FOLDERS = 300

/**
 * What git obeys of the repositories that lie at the top of some folders, one level below, or deeper: people sort them by whom they are
 * for. The nearest ones are found first.
 */
export function repositoriesIn(folders: readonly string[]): string[] {
  const tops = new Set(folders.flatMap((folder) => [folder, ...(lookInto(folder)?.folders ?? [])]))
  const found: Repository[] = []
  const [given, nearest] = [new Set(folders), tops.size]
  let looked = 0
  // Those added on the way come last.
  for (const top of tops) {
    if (looked++ >= Math.max(nearest, MOST_FOLDERS)) break
    const inside = HOLDS_NONE.test(top) ? undefined : lookInto(top)
    const repository = inside?.isPlain ? undefined : repositoryAt(top)
    if (repository) found.push(repository)
    else if (!given.has(top)) for (const folder of inside?.folders ?? []) tops.add(folder)
  }
  const held = found.length > MOST_REPOSITORIES ? found.toSorted((one, other) => other.usedAt - one.usedAt) : found
  const places = [...new Set(held.slice(0, MOST_REPOSITORIES).flatMap((each) => each.places))]
  return places.filter((place) => !places.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

type Folder = { changedAt: bigint; folders: string[]; isPlain: boolean }
/** What was found in each folder, until something comes to it or goes. Agents can set the time of a change, but not this one. */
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
    // It is not there, or may not be listed.
    return undefined
  }
}

/** What programs keep for themselves is no place to work. */
const HOLDS_NONE = /[\\/](?:\.[^\\/]*|node_modules)$/

type Repository = { places: string[]; usedAt: number }

function repositoryAt(top: string): Repository | undefined {
  const own = path.join(top, '.git')
  const found = lookAt(own)
  if (found) return { places: found.isFile() ? [own, ...ledFrom(own)] : [own], usedAt: found.mtimeMs }
  // One without files to work on: other repositories push to it, and nobody asks for its status.
  const head = lookAt(path.join(top, 'HEAD'))
  if (!head?.isFile() || !lookAt(path.join(top, 'objects'))?.isDirectory()) return undefined
  return { places: ['config', HOOKS].map((name) => path.join(top, name)), usedAt: head.mtimeMs }
}

/** Worktrees and submodules name the folder of another repository in which theirs lies. */
function ledFrom(file: string): string[] {
  const named = /^gitdir: (.+)/.exec(textOf(file))?.[1]
  if (!named) return []
  const folder = path.resolve(path.dirname(file), named)
  const shared = textOf(path.join(folder, 'commondir')).trim()
  return [folder, ...(shared ? [path.resolve(folder, shared)] : [])]
}

function lookAt(place: string) {
  try {
    return lstatSync(place, { throwIfNoEntry: false })
  } catch {
    // It may not be looked at.
    return undefined
  }
}

function textOf(file: string): string {
  try {
    return lstatSync(file).isFile() ? readFileSync(file, 'utf8') : ''
  } catch {
    return ''
  }
}
