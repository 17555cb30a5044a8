import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { currentCall, withinCall, type NativeReach } from '../../../base/turns/call-context.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { ShellCommandResult } from '../../contracts.ts'
import { HOOKS, type Repository } from '../../paths/repositories.ts'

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
  if (!reach) return run()
  const folders = [...new Set(repositories.flatMap(({ commonDir, gitDir }) => [commonDir, gitDir]))]
  const inside = [...new Set(folders.flatMap(gitFoldersIn))]
  // The sandbox can only protect folders that exist.
  for (const folder of inside) if (existsSync(path.join(folder, 'config'))) mkdirSync(path.join(folder, HOOKS), { recursive: true })
  const kept = inside.flatMap((folder) => ['config', 'config.worktree', HOOKS].map((name) => path.join(folder, name)))
  const readOnly = kept.filter((place) => isThere(place) && !written.includes(place))
  const widened: NativeReach = {
    ...reach,
    leavesNothing: true,
    // Windows' launcher can't protect files in a folder in which others may be created.
    readOnly: [...reach.readOnly, ...(more?.readOnly ?? []), ...(process.platform === 'win32' ? [] : readOnly)],
    readWrite: [...reach.readWrite, ...(more?.readWrite ?? []), ...folders, ...loosened],
  }
  const unlocked = folders.map((folder) => path.join(folder, 'index.lock')).filter((lock) => !existsSync(lock))
  const obeyed = inside.flatMap((folder) => ['commondir', 'HEAD'].map((name) => path.join(folder, name)))
  const before = new Map(obeyed.map((file) => [file, plainText(file)]))
  try {
    return await withinCall({ nativeReach: widened }, run)
  } finally {
    for (const [file, text] of before) putRight(file, text)
    // If git was killed, its lock file is left over. Nothing else that the agent can run could remove it.
    if (signal?.aborted) for (const lock of unlocked) rmSync(lock, { force: true })
  }
}

const isThere = (place: string) => lstatSync(place, { throwIfNoEntry: false }) !== undefined

/** The git folders of a repository, its worktrees and its submodules, whose names can contain slashes. */
export function gitFoldersIn(folder: string): string[] {
  const isOwn = existsSync(path.join(folder, 'HEAD'))
  const around = isOwn ? ['modules', 'worktrees'].map((name) => path.join(folder, name)) : [folder]
  return [...(isOwn ? [folder] : []), ...around.flatMap((each) => namesIn(each).flatMap((name) => gitFoldersIn(path.join(each, name))))]
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []))
  } catch {
    // Most repositories have no submodules.
    return []
  }
}

/** The text of an ordinary file; undefined if it is missing or a link. */
const plainText = (file: string) => (lstatSync(file, { throwIfNoEntry: false })?.isFile() ? readFileSync(file, 'utf8') : undefined)

/**
 * These two can't be protected while git works, since it replaces `HEAD`. `commondir` makes git look for its settings elsewhere, and so
 * would a `HEAD` that leads elsewhere.
 */
function putRight(file: string, before: string | undefined): void {
  if (!existsSync(path.dirname(file))) return
  const isChanged = path.basename(file) === 'HEAD' ? before !== undefined && plainText(file) === undefined : plainText(file) !== before
  if (!isChanged) return
  rmSync(file, { force: true, recursive: true })
  if (before !== undefined) writeFileSync(file, before)
}
