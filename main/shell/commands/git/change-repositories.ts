import { closeSync, constants, existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { mkdirSync, openSync, writeFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged, removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import { currentCall, withinCall, type NativeReach } from '../../../base/turns/call-context.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { ShellCommandResult } from '../../contracts.ts'
import { entriesNow } from '../../../permissions/places/host-paths.ts'
import { HOOKS, type Repository } from '../../paths/repositories.ts'
import { notingInstructions } from '../../file-system/standing-instructions.ts'
import { readSmallFile } from '../../paths/small-file.ts'

/**
 * Whether an agent may change a repository through git: wherever it may change the files beside it. Only the rules that protect
 * repositories from other programs don't count.
 */
export function mayChange(rules: RuleSet, { commonDir, gitDir }: Repository): boolean {
  return [commonDir, gitDir].every((folder) => {
    if (reachOf(rules, folder, 'read').level !== 'allow') return false
    let at = folder
    while (reachOf(rules, at, 'write').rule?.keeps === 'repository') at = path.dirname(at)
    return reachOf(rules, at, 'write').level === 'allow'
  })
}

/** Whether other programs of the agent are kept from changing a repository. */
export const isProtected = (rules: RuleSet, { commonDir }: Repository): boolean =>
  reachOf(rules, path.join(commonDir, 'config'), 'write').rule?.keeps === 'repository'

type Run = {
  repositories: readonly Repository[]
  /** The `.git` files of worktrees and submodules that the command itself creates, moves or removes. */
  loosened: readonly string[]
  /** What git needs besides. */
  more: Pick<NativeReach, 'readOnly' | 'readWrite'> | undefined
  /** Settings files that git must be able to write. */
  written: readonly string[]
  run: () => Promise<ShellCommandResult>
  signal?: AbortSignal | undefined
}

/** Runs git with the right to change these repositories, except for their settings and hooks. */
export async function changeRepositories({ loosened, more, repositories, run, signal, written }: Run): Promise<ShellCommandResult> {
  const { nativeReach: reach } = currentCall()
  const workTrees = repositories.flatMap(({ workTree }) => workTree ?? [])
  if (!reach) return notingInstructions(workTrees, run)
  const folders = [...new Set(repositories.flatMap(({ commonDir, gitDir }) => [commonDir, gitDir]))]
  const inside = [...new Set(folders.flatMap(gitFoldersIn))]
  // The sandbox can only protect folders that exist.
  for (const folder of inside) if (existsSync(path.join(folder, 'config')) && !isThere(path.join(folder, HOOKS))) makeHooks(folder)
  const kept = inside.flatMap((folder) => ['config', 'config.worktree', HOOKS].map((name) => path.join(folder, name)))
  const readOnly = kept.filter((place) => isThere(place) && !written.includes(place))
  const widened: NativeReach = {
    ...reach,
    leavesNothing: true,
    forToolsOnly: [],
    // Windows' launcher can't protect files in a folder in which others may be created.
    readOnly: [...reach.readOnly, ...(more?.readOnly ?? []), ...(process.platform === 'win32' ? [] : readOnly)],
    readWrite: [...reach.readWrite, ...(more?.readWrite ?? [])],
    unlessLinked: [...folders, ...loosened],
  }
  const unlocked = folders.map((folder) => path.join(folder, 'index.lock')).filter((lock) => !existsSync(lock))
  const obeyed = inside.flatMap((folder) => OBEYED.map((name) => path.join(folder, name)))
  const before = new Map(obeyed.map((file) => [file, plainText(file)]))
  const missing = obeyed.filter((file) => before.get(file) === undefined)
  const unwatch = watchFiles(missing, (file) => putRight(file, undefined))
  try {
    return await notingInstructions(workTrees, () => withinCall({ nativeReach: widened }, run))
  } finally {
    unwatch()
    for (const [file, text] of before) putRight(file, text)
    // If git was killed, its lock file is left over. Nothing else that the agent can run could remove it.
    if (signal?.aborted) for (const lock of unlocked) putRight(lock, undefined)
  }
}

/**
 * Looks at these files as soon as they change. A program that swaps a folder for a link while git fills it can bring them there, and the
 * person's own git must not obey them even for a moment.
 */
export function watchFiles(files: readonly string[], lookAt: (file: string) => void): () => void {
  const stops = [...Map.groupBy(files, (file) => path.dirname(file))].map(([folder, own]) => {
    const look = () => {
      try {
        for (const file of own) lookAt(file)
      } catch {
        // The folder has just been moved. All files are looked at again in the end.
      }
    }
    const heard = (name: string | undefined) => {
      if (name === undefined || own.includes(path.join(folder, name))) look()
    }
    return watchOne(folder, { persistent: false }, heard, look)
  })
  return () => stops.forEach((stop) => stop())
}

export const isThere = (place: string): boolean => lstatSync(inBytes(place), { throwIfNoEntry: false }) !== undefined

/** The git folders of a repository, its worktrees and its submodules, whose names can contain slashes. */
export function gitFoldersIn(folder: string): string[] {
  const isOwn = existsSync(inBytes(path.join(folder, 'HEAD')))
  const around = isOwn ? ['modules', 'worktrees'].map((name) => path.join(folder, name)) : [folder]
  return [...(isOwn ? [folder] : []), ...around.flatMap(foldersIn).flatMap(gitFoldersIn)]
}

const foldersIn = (folder: string) => entriesNow(folder).flatMap((entry) => (entry.isDirectory() ? path.join(folder, entry.name) : []))

function makeHooks(folder: string) {
  using held = holdJudged(folder)
  mkdirSync(held.at(HOOKS))
}

/** The text of an ordinary file; undefined if it is missing, a link or far too long. */
function plainText(file: string): string | undefined {
  try {
    return readSmallFile(file, MOST_TEXT_BYTES).toString('utf8')
  } catch {
    return undefined
  }
}
const MOST_TEXT_BYTES = 1024 * 1024

/**
 * These can't be protected while git works, since it replaces `HEAD`, and `commondir` is usually missing. That makes git look for its
 * settings elsewhere, and so would a `HEAD` that git can't use.
 */
const OBEYED = ['commondir', 'HEAD']
const USABLE_HEAD = /^(?:ref: refs\/|[\da-f]{40,64}\s*$)/

/** Gives a file the text that it had, or removes it if it was missing. */
export function putRight(file: string, before: string | undefined, mode = 0o666): void {
  const [folder, name] = [path.dirname(file), path.basename(file)]
  if (!lstatSync(inBytes(folder), { throwIfNoEntry: false })?.isDirectory()) return
  using held = holdJudged(folder)
  const place = held.at(name)
  const now = plainText(place)
  const isRight = name === 'HEAD' ? before === undefined || USABLE_HEAD.test(now ?? '') : now === before
  if (isRight && (now !== undefined || !isThere(place))) return
  removeHeld(place)
  if (before === undefined) return
  const descriptor = openSync(place, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, mode)
  try {
    writeFileSync(descriptor, before)
  } finally {
    closeSync(descriptor)
  }
}
