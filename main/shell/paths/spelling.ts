import { realpathSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'

// On macOS and Linux, the shell uses paths as they are. Windows paths are written as in Git Bash.

/** A host path, or any path as typed, in the spelling of the agent's shell. */
export function shellPath(hostPath: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return hostPath
  const slashed = hostPath.replaceAll('\\', '/')
  return slashed.replace(/^([a-z]):(?=\/|$)/i, (_, drive: string) => `/${drive.toLowerCase()}`)
}

/** The host path that a shell path stands for. */
export function hostPathOf(shellPathGiven: string, platform: NodeJS.Platform = process.platform, temp?: string): string {
  if (platform !== 'win32') return shellPathGiven
  const inTemp = /^\/tmp(?:\/(.*))?$/s.exec(shellPathGiven)
  if (inTemp) return path.win32.join(temp ?? os.tmpdir(), inTemp[1] ?? '')
  const onDrive = /^\/([a-z])(?:\/(.*))?$/is.exec(shellPathGiven)
  if (onDrive) return `${onDrive[1]?.toUpperCase()}:\\${(onDrive[2] ?? '').replaceAll('/', '\\')}`
  return shellPathGiven.replaceAll('/', '\\')
}

/**
 * An absolute shell path without "." and "..", and without double or trailing slashes. Keeps the two slashes at the start of a network
 * share.
 */
export function normalizePath(given: string): string {
  const slashed = process.platform === 'win32' ? given.replaceAll('\\', '/') : given
  const normal = path.posix.resolve('/', slashed)
  return process.platform === 'win32' && /^\/\/[^/]/.test(slashed) ? `/${normal}` : normal
}

/** The system's temporary folders, both as written and with links followed. */
function tempFolders(platform: NodeJS.Platform = process.platform): string[] {
  const own = os.tmpdir()
  const spelled = platform === 'win32' ? [own] : ['/tmp', '/var/tmp', own]
  return [...new Set(spelled.flatMap((folder) => [path.resolve(folder), ...whereItIs(folder)]))]
}

function whereItIs(folder: string): string[] {
  try {
    return [realpathSync.native(folder)]
  } catch {
    // This computer doesn't have it.
    return []
  }
}

/** The temporary folders for this workspace's shells, and whether they were set explicitly. */
export function chosenTempFolders(): { folders: string[]; areChosen: boolean } {
  const chosen = hasWorkspaceConfig() ? getWorkspaceConfig().tempFolders : undefined
  return { folders: chosen ?? tempFolders(), areChosen: chosen !== undefined }
}
