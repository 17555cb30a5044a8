import { existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'

const ON_WINDOWS = process.platform === 'win32'

/** The virtual environment for commands run in a folder, if there is one. */
export const nearestVenv = (chatId: ChatId | typeof WINDOW_ID, folder: string): string | undefined => virtualEnvOf(folder, workDir(chatId))

/** Inside the chat's work folder, the closest virtual environment up to that folder. Elsewhere, the one directly in the work folder. */
export function virtualEnvOf(hostCwd: string, workFolder: string): string | undefined {
  const isEnv = (folder: string) => existsSync(path.join(folder, '.venv', 'pyvenv.cfg'))
  if (!isAtOrIn(workFolder, hostCwd)) return isEnv(workFolder) ? path.join(workFolder, '.venv') : undefined
  for (let folder = hostCwd; ; folder = path.dirname(folder)) {
    if (isEnv(folder)) return path.join(folder, '.venv')
    if (!isAtOrIn(workFolder, path.dirname(folder))) return undefined
  }
}

/** The folder of an environment's programs. */
export const venvPrograms = (venv: string): string => path.join(venv, ON_WINDOWS ? 'Scripts' : 'bin')
export const venvPython = (venv: string): string => path.join(venvPrograms(venv), ON_WINDOWS ? 'python.exe' : 'python')

/**
 * Whether the environment's interpreter can start. The Python that it was made from must still exist. On macOS and Linux the interpreter is
 * a link to that, so checking the link is enough.
 */
export function hasUsableVenv(venv: string): boolean {
  if (!existsSync(path.join(venv, 'pyvenv.cfg')) || !existsSync(venvPython(venv))) return false
  if (!ON_WINDOWS) return true
  const base = /^home\s*=\s*(.+?)\s*$/m.exec(settingsOf(venv))?.[1]
  return base !== undefined && existsSync(base)
}

function settingsOf(venv: string): string {
  const file = path.join(venv, 'pyvenv.cfg')
  try {
    // A chat may have replaced the file with a link or a pipe, so read only regular files.
    return lstatSync(file).isFile() ? readWholeNow(file).toString() : ''
  } catch {
    // It was removed in the meantime.
    return ''
  }
}
