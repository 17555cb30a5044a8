import { lstatSync } from 'node:fs'
import { createHash } from 'node:crypto'
import os from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { canonicalizeThroughMissing, entriesNow, statsAt } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout } from '../../contracts.ts'
import { HOOKS, repositoryAt, type Repository } from '../../paths/repositories.ts'
import { readSmallFile } from '../../paths/small-file.ts'
import { gitFoldersIn, isThere } from './change-repositories.ts'
import { namedInProject, settingsOf } from './named-files.ts'
import { hooksOf, isForLargeFiles } from './relayed-programs.ts'
import { fromHome } from './settings/settings-obeyed.ts'
import { startingSettings, whole, type Starter } from './settings/starters.ts'

/** Everything by which git would start a program in the repository at the top of a folder. */
export function startersIn(top: string, layout: Pick<Layout, 'rules'>): Starter[] {
  const own = path.join(top, '.git')
  const entry = lstatSync(inBytes(own), { throwIfNoEntry: false })
  const repository = repositoryAt(top)
  // git also follows links and settings that the app doesn't.
  if (!repository && entry) return !entry.isDirectory() || isThere(path.join(own, 'HEAD')) ? [whole(own)] : []
  if (!repository) return obeyedAsBare(top) ? [whole(path.join(top, 'HEAD'))] : []
  // A new repository can come with files that the person's own settings name for all.
  const named = namedInProject(top).filter((file) => statsAt(file)?.isFile())
  const inProject = [...startersInProject(top, layout), ...named.map((file) => whole(file, path.relative(top, file)))]
  if (!entry || isAtOrIn(own, repository.commonDir)) return [...startersOf(repository), ...inProject]
  // A worktree or submodule has its settings in another repository, which may be the person's and stays as it is.
  const around = /^(.+?)[\\/]\.git[\\/]modules[\\/]/.exec(repository.commonDir)?.[1]
  const isSubmodule = around !== undefined && isAtOrIn(around, top) && repositoryAt(around) !== undefined
  const isProtected = reachOf(layout.rules, path.join(repository.commonDir, 'config'), 'write').level !== 'allow'
  return isSubmodule || isProtected || startersOf(repository).length === 0 ? inProject : [whole(own)]
}

/** Whether git takes a folder without `.git` for a repository. */
const obeyedAsBare = (top: string) =>
  isThere(path.join(top, 'HEAD')) && ['commondir', 'objects'].some((name) => isThere(path.join(top, name)))

function startersOf(repository: Repository): Starter[] {
  const { commonDir } = repository
  return gitFoldersIn(commonDir).flatMap((folder) => {
    const named = (id: string) => path.join(path.relative(commonDir, folder), id)
    const settings = ['config', 'config.worktree'].flatMap((name) => startingSettings(path.join(folder, name), repository))
    const hooks = path.join(folder, HOOKS)
    if (lstatSync(inBytes(hooks), { throwIfNoEntry: false })?.isSymbolicLink()) return [...settings, whole(hooks, named(HOOKS))]
    const started = hooksOf({ gitDir: folder, commonDir: folder }, []).filter((hook) => !startsOnlyLargeFiles(hook))
    return [...settings, ...started.map((hook) => program(hook, named(path.join(HOOKS, path.basename(hook)))))]
  })
}

const program = (file: string, id: string): Starter => whole(file, `${id}=${textMark(file)}`)

function textMark(file: string): string {
  try {
    return createHash('sha256').update(readSmallFile(file, MOST_BYTES)).digest('hex')
  } catch {
    return 'unreadable' // It is a link, or far too long for a hook.
  }
}
const MOST_BYTES = 1024 * 1024

/** Without git-lfs, large files would be missing in what the person pushes. */
function startsOnlyLargeFiles(hook: string): boolean {
  try {
    return isForLargeFiles(hook)
  } catch {
    return false // It is too long for that.
  }
}

/** git runs this hook when it is only asked for the status. */
const STATUS_HOOK = 'post-index-change'

/** Where git looks for that hook if a setting names a folder of the project for hooks. Programs may write all others there, as husky does. */
function statusHookInProject(top: string): string | undefined {
  const repository = repositoryAt(top)
  if (!repository) return undefined
  const { commonDir, gitDir } = repository
  const files = [
    path.join(os.homedir(), '.config/git/config'),
    path.join(os.homedir(), '.gitconfig'),
    path.join(commonDir, 'config'),
    path.join(gitDir, 'config.worktree'),
  ]
  const named = files.flatMap(settingsOf).findLast(({ key }) => key === 'core.hookspath')?.value
  // A program can also put a link there.
  const folder = named ? canonicalizeThroughMissing(path.resolve(top, fromHome(named))) : null
  return folder !== null && !isAtOrIn(commonDir, folder) ? path.join(folder, STATUS_HOOK) : undefined
}

/** What git starts for a status from the project's own files. */
export function startersInProject(top: string, { rules }: Pick<Layout, 'rules'>): Starter[] {
  const hook = statusHookInProject(top)
  const found = hook && statsAt(hook)
  const isStarted = found && found.isFile() && (found.mode & 0o111) !== 0 && reachOf(rules, hook, 'write').level === 'allow'
  return isStarted ? [program(hook, STATUS_HOOK)] : []
}

/** Whether a status starts it, as many prompts do. The rest needs the person to do more. */
export const runsForStatus = ({ id, setting }: Starter): boolean =>
  setting ? !ON_DEMAND.test(setting.key) : !HOOK.test(id) || id.includes(STATUS_HOOK)
const ON_DEMAND =
  /^(?:alias|browser|credential|difftool|gpg|guitool|mergetool|pager|sendemail|sequence|user)\.|^(?:commit|tag)\.gpgsign$|^core\.(?:askpass|editor|excludesfile|hookspath|pager|sharedrepository)$|^merge\.[^]+\.driver$|^interactive\.difffilter$/
const HOOK = /(?:^|[\\/])hooks[\\/][^\\/]+$/

/** The files and folders whose change can make git start something else. A folder changes as soon as something in it is made or renamed. */
export function filesObeyed(top: string): string[] {
  const own = path.join(top, '.git')
  const repository = repositoryAt(top)
  const inside = gitFoldersIn(repository?.commonDir ?? own).flatMap((folder) => [
    folder,
    ...['config', 'config.worktree', 'commondir', HOOKS, 'modules', 'worktrees'].map((name) => path.join(folder, name)),
    ...entriesNow(path.join(folder, HOOKS)).flatMap(({ name }) => (name.endsWith('.sample') ? [] : path.join(folder, HOOKS, name))),
  ])
  return [
    ...new Set([repository ? own : top, ...inside.filter(isThere), ...namedInProject(top), ...[statusHookInProject(top) ?? []].flat()]),
  ]
}

/** The same for one whose own files no program can change. */
export function filesObeyedWhenHeld(top: string): string[] {
  const repository = repositoryAt(top)
  if (!repository) return []
  const own = [path.join(repository.commonDir, 'config'), path.join(repository.gitDir, 'config.worktree')]
  return [...own, statusHookInProject(top) ?? []].flat()
}
