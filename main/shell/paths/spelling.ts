import { realpathSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'

// The shell spells the paths of macOS and Linux as they are, and those of Windows as Git Bash does.

/** A host path, or any path as it was typed, as the agent's shell spells it. */
export function shellPath(hostPath: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return hostPath
  const slashed = hostPath.replaceAll('\\', '/')
  return slashed.replace(/^([a-z]):(?=\/|$)/i, (_, drive: string) => `/${drive.toLowerCase()}`)
}

/** The path on this computer that a shell path names. */
export function hostPathOf(shellPathGiven: string, platform: NodeJS.Platform = process.platform, temp?: string): string {
  if (platform !== 'win32') return shellPathGiven
  const inTemp = /^\/tmp(?:\/(.*))?$/s.exec(shellPathGiven)
  if (inTemp) return path.win32.join(temp ?? os.tmpdir(), inTemp[1] ?? '')
  const onDrive = /^\/([a-z])(?:\/(.*))?$/is.exec(shellPathGiven)
  if (onDrive) return `${onDrive[1]?.toUpperCase()}:\\${(onDrive[2] ?? '').replaceAll('/', '\\')}`
  return shellPathGiven.replaceAll('/', '\\')
}

/** An absolute shell path without "." and "..", doubled or trailing slashes; the two that begin a share stay. */
export function normalizePath(given: string): string {
  const slashed = process.platform === 'win32' ? given.replaceAll('\\', '/') : given
  const normal = path.posix.resolve('/', slashed)
  return process.platform === 'win32' && /^\/\/[^/]/.test(slashed) ? `/${normal}` : normal
}

/** The system's folders for temporary files, as spelled and where they really are. */
function tempFolders(platform: NodeJS.Platform = process.platform): string[] {
  const own = os.tmpdir()
  const spelled = platform === 'win32' ? [own] : ['/tmp', '/var/tmp', own]
  return [...new Set(spelled.flatMap((folder) => [path.resolve(folder), ...whereItIs(folder)]))]
}

function whereItIs(folder: string): string[] {
  try {
    return [realpathSync.native(folder)]
  } catch {
    // Not there on this computer.
    return []
  }
}

/** The temporary folders of this workspace's shells, and whether they were chosen for it. */
export function chosenTempFolders(): { folders: string[]; areChosen: boolean } {
  const chosen = hasWorkspaceConfig() ? getWorkspaceConfig().tempFolders : undefined
  return { folders: chosen ?? tempFolders(), areChosen: chosen !== undefined }
}
