import { createHash } from 'node:crypto'
import { closeSync, constants, lstatSync, type Stats } from 'node:fs'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { mkdirSync, openSync, rmSync, writeFileSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** An empty file that nobody can open. It replaces each file that is closed to a program. */
export const unreadableFile = (): string =>
  standIn(
    'closed-file',
    (found) => found.isFile() && found.size === 0 && (found.mode & 0o777) === 0,
    (file) => closeSync(openSync(file, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0)),
  )

/** An empty folder, which replaces those with other programs' sockets. */
export const emptyFolder = (): string =>
  standIn(
    'empty-folder',
    (found) => found.isDirectory(),
    (folder) => mkdirSync(folder, { mode: 0o500 }),
  )

/** A file with this text, which replaces one of the person's settings. */
export const settingsFile = (text: string): string =>
  standIn(
    `settings-${createHash('sha256').update(text).digest('hex').slice(0, 16)}`,
    (found) => found.isFile() && found.size === Buffer.byteLength(text),
    (file) => writeFileSync(file, text, { flag: 'wx', mode: 0o600 }),
  )

/**
 * Finds or makes a stand-in. Sandboxed programs can't change the folder that holds them. A stand-in that isn't as it should be is made
 * again.
 */
function standIn(name: string, isWhole: (found: Stats) => boolean, make: (place: string) => void): string {
  const place = path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, name)
  const found = lstatSync(place, { throwIfNoEntry: false })
  if (found && isWhole(found)) return place
  if (found) rmSync(place, { recursive: true, force: true })
  mkdirSync(path.dirname(place), { recursive: true, mode: 0o700 })
  try {
    make(place)
  } catch (error) {
    // Another thread has just made it.
    if (codeOf(error) !== 'EEXIST') throw error
  }
  return place
}
