import { closeSync, constants, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { codeOf, NO_FOLLOW, pathOfOpen, whereIsOpen, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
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
  inHeldFolder(path.dirname(file), (at) => {
    const place = at(path.basename(file))
    const lock = `${place}.lock`
    // Fails if git or another call is changing the settings.
    const descriptor = openSync(lock, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0o666)
    try {
      const before = readSettingsFile(place)
      const after = change(before)
      writeFileSync(descriptor, after)
      if (after !== before) renameSync(lock, place)
    } finally {
      closeSync(descriptor)
      rmSync(lock, { force: true })
    }
  })
}

/**
 * Works in a folder that stays open meanwhile, since an agent's program could put a link in its place. `at` gives the paths of its entries.
 * Throws if a link is already there.
 */
export function inHeldFolder(folder: string, work: (at: (entry: string) => string) => void): void {
  const held = openSync(folder, constants.O_RDONLY | NO_FOLLOW | (constants.O_DIRECTORY ?? 0))
  try {
    if (whereIsOpen(held, folder) !== folder) throw withCode('ELOOP', `${folder} is another folder by now`)
    work((entry) => path.join(String(pathOfOpen(held, folder)), entry))
  } finally {
    closeSync(held)
  }
}
