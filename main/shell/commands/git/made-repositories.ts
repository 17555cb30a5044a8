import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout } from '../../contracts.ts'
import { HOOKS, repositoryAt, searchFolders, type Repository } from '../../paths/repositories.ts'
import type { ChatShell, ShellOptions } from '../../worker/shell-options.ts'
import { gitFoldersIn } from './change-repositories.ts'
import { hooksOf, isForLargeFiles } from './relayed-programs.ts'
import { setAsideAll, setAsideNote, startingSettings, whole, type Starter } from './settings/starters.ts'

// An agent's programs can make a repository by hand, with settings and hooks of their choice. The person's git would start what these name, at
// the latest when their prompt asks for its status. So after each command, what could start a program is set aside in the repositories that the
// command has made. Those that were there are protected, except in the chat's own work folder: there, what is new in them is set aside as well.

/** What was set aside by commands whose output nobody got, by chat. */
const untold = new Map<string, string[]>()

/** Looks after each command of a shell. While a command goes on in the background, the person may make repositories, too. */
export function settingStartersAside(shell: ChatShell, { chatId, layout }: ShellOptions, isInBackground: () => boolean): ChatShell {
  return {
    async exec(command, options) {
      const setAsideNew = watchRepositories(layout)
      const finish = () => {
        const isNamed = (top: string) => isAtOrIn(layout.chat.hostRoot, top) || wordsOf(command).has(path.basename(top))
        const notes = [...(untold.get(chatId) ?? []), ...setAsideNew(isInBackground() ? isNamed : undefined)]
        untold.delete(chatId)
        return notes
      }
      try {
        const result = await shell.exec(command, options)
        // A command can take hours.
        await untilDiskAnswers(layout.chat.hostRoot)
        const stderr = [result.stderr, ...finish()].filter(Boolean).join('\n')
        return { ...result, stderr }
      } catch (error) {
        await untilDiskAnswers(layout.chat.hostRoot)
        const notes = finish()
        if (notes.length > 0) untold.set(chatId, notes)
        throw error
      }
    },
  }
}

const wordsOf = (command: string) => new Set(command.split(/[\s"'`/\\;|&()<>=]+/))

/** Call this before a command. The function that it returns sets aside what is new, and returns notes about it. */
export function watchRepositories(layout: Layout): (counts?: (top: string) => boolean) => string[] {
  const folders = changeableFolders(layout)
  const own = canonicalizeThroughMissing(layout.chat.hostRoot) ?? layout.chat.hostRoot
  const before = searchFolders(folders)
  /** What was in each repository, where that can change. */
  const known = new Map<string, Set<string> | undefined>()
  for (const [top, { isPlain }] of before)
    if (!isPlain && (isThere(path.join(top, '.git')) || repositoryAt(top)))
      known.set(top, isAtOrIn(own, top) ? new Set(startersIn(top, layout).map(({ id }) => id)) : undefined)

  return (counts = () => true) =>
    Array.from(searchFolders(folders, before)).flatMap(([top, { isNew, isPlain }]) => {
      const wasThere = known.has(top) && !isNew
      // A folder that the first search left out isn't known to be new.
      if (isPlain || !(isNew || before.has(top)) || (wasThere && !known.get(top)) || !counts(top)) return []
      try {
        const starters = startersIn(top, layout).filter(({ id }) => !wasThere || !known.get(top)?.has(id))
        if (starters.length === 0) return []
        setAsideAll(starters)
        return setAsideNote(top, starters)
      } catch (error) {
        // Another program of the agent may be changing it right now.
        captureFor('made-repositories')(error)
        return `[${top}: its git settings could start programs, and couldn't be set aside. Tell the user not to use git there.]`
      }
    })
}

/** The folders that the chat's programs may change, without those in which nobody else uses git. */
function changeableFolders({ ownTemp, rules, temp, tools }: Layout): string[] {
  const left = new Set([ownTemp, ...temp.map(({ hostRoot }) => hostRoot), ...Object.values(tools ?? {})])
  const open = rules.rules.flatMap(({ file, level, path: folder }) => (level === 'allow' && !file && !left.has(folder) ? folder : []))
  return [...new Set(open.map((folder) => canonicalizeThroughMissing(folder) ?? folder))]
}

function startersIn(top: string, { rules }: Layout): Starter[] {
  const own = path.join(top, '.git')
  const entry = lstatSync(own, { throwIfNoEntry: false })
  const repository = repositoryAt(top)
  // git also follows links and settings that the app doesn't.
  if (!repository && entry) return !entry.isDirectory() || isThere(path.join(own, 'HEAD')) ? [whole(own)] : []
  if (!repository) return obeyedAsBare(top) ? [whole(path.join(top, 'HEAD'))] : []
  if (!entry || isAtOrIn(own, repository.commonDir)) return startersOf(repository)
  // A worktree or submodule has its settings in another repository, which may be the person's and stays as it is.
  const around = /^(.+?)[\\/]\.git[\\/]modules[\\/]/.exec(repository.commonDir)?.[1]
  const isSubmodule = around !== undefined && isAtOrIn(around, top) && repositoryAt(around) !== undefined
  const isProtected = reachOf(rules, path.join(repository.commonDir, 'config'), 'write').level !== 'allow'
  return isSubmodule || isProtected || startersOf(repository).length === 0 ? [] : [whole(own)]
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
    if (lstatSync(hooks, { throwIfNoEntry: false })?.isSymbolicLink()) return [...settings, whole(hooks, named(HOOKS))]
    const started = hooksOf({ gitDir: folder, commonDir: folder }, []).filter((hook) => !startsOnlyLargeFiles(hook))
    return [...settings, ...started.map((hook) => whole(hook, named(path.join(HOOKS, path.basename(hook)))))]
  })
}

/** Without git-lfs, large files would be missing in what the person pushes. */
function startsOnlyLargeFiles(hook: string): boolean {
  try {
    return isForLargeFiles(hook)
  } catch {
    return false // It is too long for that.
  }
}

const isThere = (place: string) => lstatSync(place, { throwIfNoEntry: false }) !== undefined
