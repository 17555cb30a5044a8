import { isWindowsPath } from '../expand-home-path.ts'

/** The paths that a reply's `files` fence lists, one per line. A path that ends in "/" is a folder. */
export function parseFilesBlock(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}

const MAX_PATH_LENGTH = 4096

/**
 * Whether a path from a reply can name a file that the app can open: relative to the chat's folder, in the workspace's own form
 * ("workspace:/"), relative to the home folder, or absolute. Not for addresses, for paths that leave the chat's folder with "..", or for
 * text that isn't valid in any file system. Doesn't check whether the file exists.
 */
export function isAddressableChatFilePath(path: string): boolean {
  if (!path.trim() || path.length > MAX_PATH_LENGTH || /\p{Cc}/u.test(path)) return false
  if (isWindowsPath(path)) return true
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(path) || /^(?:data|blob|javascript|mailto):/i.test(path)) return false
  let depth = 0
  for (const name of path.replace(/^workspace:\//, '').split('/')) {
    if (name === '..') depth--
    else if (name && name !== '.') depth++
    if (depth < 0) return false
  }
  return depth > 0
}
