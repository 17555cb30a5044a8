import { realpathSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { gitlinksOf } from '../../../paths/gitlinks.ts'
import { repositoryAt, type Repository } from '../../../paths/repositories.ts'
import { gitFoldersIn } from '../change-repositories.ts'
import { readSettingsFile } from './settings-file.ts'
import { settingsIn, type Setting } from './settings-text.ts'

/** As many files in a row as git itself includes. */
export const MOST_INCLUDED = 10

/** All settings that git may obey while it works in a repository, including those of repositories inside and of included files. */
export function settingsObeyed({ commonDir, gitDir, workTree = commonDir }: Repository): Setting[] {
  const inside = gitlinksOf(gitDir).flatMap((link) => repositoryAt(path.join(workTree, link))?.commonDir ?? [])
  const folders = new Set([...inside, ...gitFoldersIn(path.join(commonDir, 'modules')), commonDir, gitDir])
  return [...folders].flatMap((folder) => ['config', 'config.worktree'].flatMap((name) => withIncluded(path.join(folder, name))))
}

function withIncluded(file: string, depth = 0): Setting[] {
  return settingsIn(readSettingsFile(file)).flatMap((setting) => {
    if (!/^include(?:if\.[^]+)?\.path$/.test(setting.key) || depth === MOST_INCLUDED) return setting
    try {
      return withIncluded(realpathSync(path.resolve(path.dirname(file), fromHome(setting.value))), depth + 1)
    } catch {
      // git leaves out files that are missing.
      return []
    }
  })
}

export const fromHome = (place: string): string => place.replace(/^~(?=\/)/, () => os.homedir())
