import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { gitlinksOf } from '../../paths/gitlinks.ts'
import { repositoryAt, type Repository } from '../../paths/repositories.ts'
import { gitFoldersIn, isProtected } from './change-repositories.ts'
import { hooksOf } from './relayed-programs.ts'
import { isAllowedSetting } from './settings/allowed-settings.ts'
import { changeSettingsFile, readSettingsFile } from './settings/settings-file.ts'
import { settingsIn, withoutSettings, withSetting } from './settings/settings-text.ts'

// If a repository records another one inside it, git also asks for that one's status, and so runs what its settings name.

export type Unsafe = { link: string; because: string }

/**
 * The repositories recorded inside that an agent could have made, and that could start programs. `before` lists those that were recorded
 * before a command, if it has just run.
 */
export function unsafeInside({ commonDir, gitDir, workTree }: Repository, rules: RuleSet, before = gitlinksOf(gitDir)): Unsafe[] {
  if (workTree === undefined) return []
  return gitlinksOf(gitDir).flatMap((link) => {
    const folder = path.join(workTree, link)
    const own = path.join(folder, '.git')
    // If it was recorded and is protected, it was there before the agent, or was judged when it was added.
    const isKnown = before.includes(link)
    if (!lstatSync(own, { throwIfNoEntry: false }) || (isKnown && reachOf(rules, own, 'write').rule?.keeps === 'repository')) return []
    const inside = repositoryAt(folder)
    // Submodules have their files in this repository, where only git and the app could write their settings.
    const isSafe = inside && (isAtOrIn(commonDir, inside.commonDir) || (isKnown && isProtected(rules, inside)))
    const because = inside ? (isSafe ? undefined : whyUnsafe(inside)) : 'its .git folder is no real one'
    return because === undefined ? [] : [{ link, because }]
  })
}

/** What a repository's settings or hooks could start; undefined if nothing. */
function whyUnsafe(repository: Repository): string | undefined {
  try {
    const texts = settingsFilesOf(repository).map(readSettingsFile)
    const setting = texts.flatMap(settingsIn).find(({ key, value }) => !isAllowedSetting(key, value))
    if (setting) return `its settings contain ${setting.key}`
    return hooksOf(repository, []).length > 0 ? 'it has hooks' : undefined
  } catch {
    return "its settings can't be read"
  }
}

/** Removes all settings from a new repository that an agent may not make. */
export function cutSettings(repository: Repository): void {
  for (const file of settingsFilesOf(repository))
    if (lstatSync(file, { throwIfNoEntry: false }))
      changeSettingsFile(file, (text) => withoutSettings(text, ({ key, value }) => !isAllowedSetting(key, value)))
}

/**
 * git insists on writing into the settings of its submodules where their files are. Of what it wrote there, `restore` keeps only that, and
 * what an agent could set in a new submodule.
 */
export function keepSubmoduleSettings({ commonDir, workTree = '' }: Repository) {
  const list = () => gitFoldersIn(path.join(commonDir, 'modules')).map((folder) => path.join(folder, 'config'))
  const files = list()
  const before = new Map(files.map((file) => [file, readSettingsFile(file)]))
  return {
    files,
    restore() {
      for (const file of list())
        changeSettingsFile(file, (text) => {
          const place = settingsIn(text).findLast(({ key }) => key === 'core.worktree')?.value
          const kept = before.get(file) ?? withoutSettings(text, ({ key, value }) => !isAllowedSetting(key, value))
          const isInside = place !== undefined && isAtOrIn(workTree, path.resolve(path.dirname(file), place))
          return isInside ? withSetting(kept, 'core.worktree', place) : kept
        })
    },
  }
}

const settingsFilesOf = ({ commonDir, gitDir }: Repository) => [path.join(commonDir, 'config'), path.join(gitDir, 'config.worktree')]
