import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withinCall } from '../../../../base/turns/call-context.ts'
import { isTold } from '../../../changes/journal.ts'
import type { Repository } from '../../../paths/repositories.ts'
import { isAllowedSetting } from './allowed-settings.ts'
import { setAside, setAsideSettings } from './set-aside.ts'
import { readSettingsFile } from './settings-file.ts'
import { settingsIn, type Setting } from './settings-text.ts'

/** Something by which git would start a program: a setting in a file, or else the whole file. */
export type Starter = { id: string; file: string; setting?: Setting }

export const whole = (file: string, id = path.basename(file)): Starter => ({ id, file })

/** What a file with a repository's settings would start. Everything counts that isn't known to be harmless. */
export function startingSettings(file: string, { commonDir, workTree = commonDir }: Repository): Starter[] {
  const folder = path.dirname(file)
  const named = (id: string) => path.join(path.relative(commonDir, folder), id)
  // git notes in a submodule's settings where its files are.
  const isPlace = ({ key, value }: Setting) =>
    key === 'core.worktree' && folder !== commonDir && isAtOrIn(workTree, path.resolve(folder, value))
  try {
    using held = holdJudged(folder)
    const settings = settingsIn(readSettingsFile(held.at(path.basename(file))))
    const starting = settings.filter((each) => !isAllowedSetting(each.key, each.value) && !isPlace(each))
    return starting.map((setting) => ({ id: `${named(setting.key)}=${setting.value}`, file, setting }))
  } catch {
    // It is a link, or only git can read it.
    return [whole(file, named(path.basename(file)))]
  }
}

/** Outside a call, `journals` are those of the turns that may have made them. With what these have changed, this is undone, too. */
export function setAsideAll(starters: readonly Starter[], journals?: Iterable<string>): void {
  for (const [file, found] of Map.groupBy(starters, (starter) => starter.file)) {
    const settings = found.flatMap(({ setting }) => setting ?? [])
    const work = () => {
      if (settings.length < found.length) setAside(file)
      else setAsideSettings(file, ({ key, value }) => settings.some((each) => each.key === key && each.value === value))
    }
    const journal = journals && Array.from(journals).findLast((each) => isTold(each, file))
    if (journals) withinCall({ changes: journal === undefined ? undefined : { journal, call: 'set aside' } }, work)
    else work()
  }
}

export const setAsideNote = (top: string, starters: readonly Starter[]): string =>
  `[Set aside in ${top}: ${starters.map(({ id }) => id.split('=', 1)[0]).join(', ')}. git would start programs because of this, for the user too. It is now in files beside, which end in “.set-aside”, and the repository works without it. Tell the user, who can put it back.]`
