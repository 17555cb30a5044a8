import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'

// Paths in the workspace are saved relative to it, so that a record names the same file on every computer that shares the workspace.

const KEPT = 'workspace:/'

/** Converts an absolute, resolved path to the form in which it is saved. Nothing for a path outside the workspace. */
export function inWorkspacePath(hostPath: string, workspaceRoot: string): string | undefined {
  const below = hostPathWithin(workspaceRoot, hostPath, isWindowsPath(workspaceRoot) ? 'win32' : 'linux')
  return below === null || below === '/' || below.includes('\0') ? undefined : KEPT + below.slice(1)
}

/** Converts a saved path to a path on this computer. Null if the text isn't one, or leads out of the workspace. */
export function workspaceHostPath(stored: string, workspaceRoot: string): string | null {
  if (!stored.startsWith(KEPT)) return null
  const windows = isWindowsPath(workspaceRoot)
  const segments = stored.slice(KEPT.length).split('/')
  // On Windows a backslash or a colon within a segment would lead elsewhere.
  if (!staysInside(segments) || (windows && segments.some((segment) => /[\\:]/.test(segment)))) return null
  const separator = windows ? '\\' : '/'
  return [workspaceRoot.replace(/[/\\]+$/, ''), ...segments].join(separator)
}

/** An attachment's path as shown to the model. Handles the different forms in messages of earlier builds. */
export function attachmentPathForModel(
  stored: string,
  given: { attachmentsDir?: string; shellPath?: (hostPath: string) => string; workspaceRoot?: string } = {},
): string {
  const { attachmentsDir, shellPath, workspaceRoot } = given
  const path = stored.startsWith('./') ? stored.slice(2) : stored
  const own = 'attachments/'
  if (attachmentsDir !== undefined && path.startsWith(own)) return `${attachmentsDir}/${path.slice(own.length)}`
  const hostPath = (workspaceRoot === undefined ? undefined : workspaceHostPath(path, workspaceRoot)) ?? path
  return shellPath ? shellPath(hostPath) : hostPath
}

const staysInside = (segments: string[]) =>
  segments.every((segment) => segment !== '' && segment !== '.' && segment !== '..' && !segment.includes('\0'))
