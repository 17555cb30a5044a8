import { lstatSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { WORKSPACE_PREFERENCES } from '../../base/preferences.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { copyChecked } from '../copy-checked.ts'
import { entryExists, moveEntryWhole, readEntries } from '../entries.ts'
import {
  COPIED_FILES,
  LEGACY_PREFERENCES,
  MOVED_FILES,
  PACKAGED_SECRET_FILES,
  PAGE_THUMBNAILS_DIR_NAME,
  SETTINGS_DIR_NAME,
} from '../old-names.ts'
import { dropEqual, isSameFile, putAside } from '../replaced.ts'
import { pickKeys } from './machine-settings.ts'
import { workspaceSettingsDirOf, workspaceThumbnailsDirOf } from './settings-folder.ts'

const WORKSPACE_PREFERENCE_KEYS: readonly string[] = Object.keys(WORKSPACE_PREFERENCES)

type TakingIn = {
  done: string[]
  /**
   * Set if an earlier import was interrupted. Files that were created at the targets since then contain only defaults, and are set aside.
   */
  overwrite: boolean
  packaged: boolean
  userDataDir: string
  workspacePath: string
}

/**
 * Imports the settings that version 1 kept at the top of the user-data folder into those of the workspace in the app's data. If one file
 * fails, the others are still imported. Throws at the end, so that the next launch tries again.
 */
export function takeInLegacyFiles({ done, overwrite, packaged, userDataDir, workspacePath }: TakingIn): void {
  const settings = workspaceSettingsDirOf(workspacePath)
  const aside = path.join(workspaceLayout(workspacePath).setAsideDir, SETTINGS_DIR_NAME)
  const root = (name: string) => path.join(userDataDir, name)
  const own = (name: string) => path.join(settings, name)
  /** Whether the place is free, after setting aside what is there if that is allowed. */
  const isFree = (target: string, source: string) => {
    if (!entryExists(target)) return true
    if (overwrite && !isSameFile(source, target)) putAside(target, aside)
    return !entryExists(target)
  }
  const failures: unknown[] = []
  const attempt = (run: () => void) => {
    try {
      run()
    } catch (error) {
      failures.push(error)
    }
  }
  // Remove unfinished files of a killed launch.
  for (const name of readEntries(settings)) if (/\.partial-\d+$|^\.~.*\.tmp$/.test(name)) rmSync(own(name), { force: true })

  attempt(() => {
    const read = readJsonRecordSync(root(LEGACY_PREFERENCES))
    const chosen = read.kind === 'read' ? pickKeys(read.record, WORKSPACE_PREFERENCE_KEYS) : {}
    const before = readJsonRecordSync(own('preferences.json'))
    const isTaken = before.kind === 'read' && isDeepStrictEqual(before.record, chosen)
    if (!Object.keys(chosen).length || isTaken || !isFree(own('preferences.json'), root(LEGACY_PREFERENCES))) return
    writeWholeFile(own('preferences.json'), JSON.stringify(chosen, null, 2))
    done.push(`wrote preferences.json from ${LEGACY_PREFERENCES}`)
  })
  for (const name of COPIED_FILES)
    attempt(() => {
      if (!lstatSync(root(name), { throwIfNoEntry: false })?.isFile() || !isFree(own(name), root(name))) return
      const partial = own(`${name}.partial-${process.pid}`)
      copyChecked(root(name), partial)
      renameSync(partial, own(name))
      done.push(`copied ${name}`)
    })
  for (const name of packaged ? PACKAGED_SECRET_FILES : [])
    attempt(() => {
      // A different file with that name isn't a copy.
      if (entryExists(own(name)) && dropEqual(root(name), own(name))) done.push(`removed the root copy of ${name}`)
    })
  const moves = [
    ...MOVED_FILES.map((name) => ({ from: root(name), to: own(name) })),
    { from: root(PAGE_THUMBNAILS_DIR_NAME), to: workspaceThumbnailsDirOf(workspacePath) },
  ]
  for (const { from, to } of moves)
    attempt(() => {
      if (!entryExists(from) || dropEqual(from, to)) return
      if (isFree(to, from)) {
        moveEntryWhole(from, to)
        done.push(`moved ${path.basename(from)}`)
      } else done.push(`left ${from}: ${to} is already there`)
    })
  if (failures.length) throw failures[0]
}
