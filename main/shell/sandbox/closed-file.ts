import { closeSync, constants, lstatSync, mkdirSync, openSync, rmSync } from 'node:fs'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../runtimes/runtime-layout.ts'

/** An empty file that nobody may open, which stands in for each file that a program's reach closes. */
export function unreadableFile(): string {
  const file = path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'closed-file')
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (found?.isFile() && found.size === 0 && (found.mode & 0o777) === 0) return file
  if (found) rmSync(file, { recursive: true, force: true })
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  try {
    closeSync(openSync(file, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0))
  } catch (error) {
    // Another thread has just made it.
    if (codeOf(error) !== 'EEXIST') throw error
  }
  return file
}

/** An empty folder, which stands in for one that holds other programs' sockets. */
export function emptyFolder(): string {
  const folder = path.join(path.dirname(unreadableFile()), 'empty-folder')
  const found = lstatSync(folder, { throwIfNoEntry: false })
  if (found && !found.isDirectory()) rmSync(folder)
  mkdirSync(folder, { recursive: true, mode: 0o500 })
  return folder
}
