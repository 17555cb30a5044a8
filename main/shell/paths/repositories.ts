import { lstatSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

// git starts programs that a repository's own settings and hooks name, also when the person only asks for its status, as many prompts do. So
// what git obeys there is changed by the shell's own git command alone. Settings and hooks are not all of that: by a file of its own a
// repository can have them elsewhere, or by a broken one be no repository any more, which has git look around it.

/** The folder of a repository's own programs, which also the shell's git command leaves as it is. */
export const HOOKS = 'hooks'

/** Each costs every program two mounts. Of more, those used last are held. */
const MOST_REPOSITORIES = 30

/** What git obeys of the repositories that lie at the top of some folders, or one level below. */
export function repositoriesIn(folders: readonly string[]): string[] {
  const tops = folders.flatMap((folder) => [folder, ...foldersIn(folder)])
  const found = [...new Set(tops)].flatMap((top) => repositoryAt(top) ?? [])
  const held = found.length > MOST_REPOSITORIES ? found.toSorted((one, other) => other.usedAt - one.usedAt) : found
  const places = [...new Set(held.slice(0, MOST_REPOSITORIES).flatMap((each) => each.places))]
  return places.filter((place) => !places.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? path.join(folder, entry.name) : []))
  } catch {
    // It is not there, or may not be listed.
    return []
  }
}

function repositoryAt(top: string): { places: string[]; usedAt: number } | undefined {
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
