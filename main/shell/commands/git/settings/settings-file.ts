import { closeSync, constants } from 'node:fs'
import path from 'node:path'
import { openSync, renameSync, rmSync, writeFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged, placeInHeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { ownChanges } from '../../../changes/own-changes.ts'
import { readSmallFile } from '../../../paths/small-file.ts'

/** No person's settings are this long. */
const MOST_BYTES = 1024 * 1024

/** A file with git's settings; empty if it is missing. Throws if it is a link, no ordinary file, or too long. */
export function readSettingsFile(file: string): string {
  try {
    return readSmallFile(file, MOST_BYTES).toString('utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return ''
    throw error
  }
}

/**
 * Changes a file with git's settings as git does, so that neither overwrites the other's changes: writes a new file that only one writer can
 * create, and renames it.
 */
export function changeSettingsFile(file: string, change: (text: string) => string): void {
  using folder = holdJudged(path.dirname(file))
  const place = placeInHeldFolder(folder, path.basename(file))
  const lock = folder.at(`${place.name}.lock`)
  // Fails if git or another call is changing the settings.
  const descriptor = openSync(lock, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o666)
  try {
    const before = readSettingsFile(place.at)
    const after = change(before)
    writeFileSync(descriptor, after)
    if (after === before) return
    const changes = ownChanges()
    changes?.replaces(place)
    renameSync(lock, place.at)
    changes?.leaves(place)
  } finally {
    closeSync(descriptor)
    rmSync(lock, { force: true })
  }
}
