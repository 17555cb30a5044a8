import { lstatSync, readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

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
  const found: Repository[] = []
  const [given, nearest] = [new Set(folders), tops.size]
  let looked = 0
  // Folders added during the loop come last.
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

type Repository = { places: string[]; usedAt: number }

function repositoryAt(top: string): Repository | undefined {
  const own = path.join(top, '.git')
  const found = lookAt(own)
  if (found) return { places: found.isFile() ? [own, ...ledFrom(own)] : [own], usedAt: found.mtimeMs }
  // A bare repository: others push to it, and nobody asks for its status.
  const head = lookAt(path.join(top, 'HEAD'))
  if (!head?.isFile() || !lookAt(path.join(top, 'objects'))?.isDirectory()) return undefined
  return { places: ['config', HOOKS].map((name) => path.join(top, name)), usedAt: head.mtimeMs }
}

/** Worktrees and submodules have a file that names their folder in another repository. */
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
    // It can't be read.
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
