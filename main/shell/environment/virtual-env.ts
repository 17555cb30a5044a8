import { existsSync, lstatSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'

const ON_WINDOWS = process.platform === 'win32'

/** The virtual environment that a command run in a folder uses, if there is one. */
export const nearestVenv = (chatId: ChatId | typeof WINDOW_ID, folder: string): string | undefined => virtualEnvOf(folder, workDir(chatId))

/** The closest virtual environment up to the chat's work folder; elsewhere the one that lies in the work folder itself. */
export function virtualEnvOf(hostCwd: string, workFolder: string): string | undefined {
  const isEnv = (folder: string) => existsSync(path.join(folder, '.venv', 'pyvenv.cfg'))
  if (!isAtOrIn(workFolder, hostCwd)) return isEnv(workFolder) ? path.join(workFolder, '.venv') : undefined
  for (let folder = hostCwd; ; folder = path.dirname(folder)) {
    if (isEnv(folder)) return path.join(folder, '.venv')
    if (!isAtOrIn(workFolder, path.dirname(folder))) return undefined
  }
}

/** Where an environment keeps its programs. */
export const venvPrograms = (venv: string): string => path.join(venv, ON_WINDOWS ? 'Scripts' : 'bin')
export const venvPython = (venv: string): string => path.join(venvPrograms(venv), ON_WINDOWS ? 'python.exe' : 'python')

/**
 * Whether the environment's interpreter starts: it is there, and so is the Python that it was made from. Elsewhere than on
 * Windows it is a link to that Python, so that looking at it is enough.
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
    // What a chat put in its place is not followed or waited for.
    return lstatSync(file).isFile() ? readFileSync(file, 'utf8') : ''
  } catch {
    // Removed since it was looked for.
    return ''
  }
}
