import { closeSync, constants, lstatSync } from 'node:fs'
import path from 'node:path'
import { openSync, renameSync, writeFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged, placeInHeldFolder, type JudgedFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { captureFor } from '../../../../base/capture-exception.ts'
import { ownChanges } from '../../../changes/own-changes.ts'
import { smallTextOf } from '../../../paths/small-file.ts'
import { changeSettingsFile, readSettingsFile } from './settings-file.ts'
import { settingsIn, withoutSettings, withSetting, type Setting } from './settings-text.ts'

// What git must not obey until the person has looked at it is moved to a file beside it, which git doesn't read.

const ENDING = '.set-aside'

/** Moves settings from one of git's files to a new one beside it. Returns what was moved. Throws if git couldn't read the file either. */
export function setAsideSettings(file: string, isMoved: (setting: Setting) => boolean): Setting[] {
  if (!settingsIn(readSettingsFile(file)).some(isMoved)) return []
  let moved: Setting[] = []
  changeSettingsFile(file, (text) => {
    moved = settingsIn(text).filter(isMoved)
    writeBeside(
      file,
      moved.reduce((aside, { key, value }) => withSetting(aside, key, value, { isAdded: true }), ''),
    )
    return withoutSettings(text, isMoved)
  })
  return moved
}

function writeBeside(file: string, text: string): void {
  using folder = holdJudged(path.dirname(file))
  const place = placeInHeldFolder(folder, nameBeside(folder, path.basename(file), text))
  if (smallTextOf(place.at) === text) return
  const changes = ownChanges()
  changes?.replaces(place)
  const descriptor = openSync(place.at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o666)
  try {
    writeFileSync(descriptor, text)
  } finally {
    closeSync(descriptor)
  }
  changes?.leaves(place)
}

/** Gives a file, folder or link in a repository another name. */
export function setAside(place: string): void {
  using folder = holdJudged(path.dirname(place))
  const from = placeInHeldFolder(folder, path.basename(place))
  const to = placeInHeldFolder(folder, nameBeside(folder, from.name, smallTextOf(from.at)))
  ownChanges()?.moves(from, to).catch(captureFor('made-repositories'))
  renameSync(from.at, to.at)
}

/** A free name, or that of a file with the same text. Some tools make the same settings and hooks each time they run. */
function nameBeside(folder: JudgedFolder, name: string, text: string | undefined): string {
  for (let count = 1; ; count++) {
    const beside = `${name}${ENDING}${count === 1 ? '' : `-${count}`}`
    const isFree = !lstatSync(folder.at(beside), { throwIfNoEntry: false })
    if (isFree || (text !== undefined && smallTextOf(folder.at(beside)) === text)) return beside
  }
}
