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

/** Changes a file with git's settings for an agent's call, with which that can be undone. */
export async function changeSettingsFile(file: string, change: (text: string) => string): Promise<void> {
  using folder = holdJudged(path.dirname(file))
  const wrote = await ownChanges()?.writes(placeInHeldFolder(folder, path.basename(file)))
  let isChanged = false
  try {
    isChanged = changeSettingsNow(file, change)
  } finally {
    wrote?.(isChanged)
  }
}

/**
 * Does so as git does, so that neither overwrites the other's changes: writes a new file that only one writer can create, and renames it.
 * Returns whether anything has changed.
 */
export function changeSettingsNow(file: string, change: (text: string) => string): boolean {
  using folder = holdJudged(path.dirname(file))
  const [place, lock] = [path.basename(file), `${path.basename(file)}.lock`].map(folder.at)
  // Fails if git or another call is changing the settings.
  const descriptor = openSync(lock, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, 0o666)
  try {
    const before = readSettingsFile(place)
    const after = change(before)
    writeFileSync(descriptor, after)
    if (after !== before) renameSync(lock, place)
    return after !== before
  } finally {
    closeSync(descriptor)
    rmSync(lock, { force: true })
  }
}
