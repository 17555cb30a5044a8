import { isWindowsPath } from '../expand-home-path.ts'

/** The paths that a reply's files fence names, one a line, in its order; one that ends in "/" is a folder. */
export function parseFilesBlock(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}

const MAX_PATH_LENGTH = 4096

/**
 * Whether a written path can stand for a file that the app opens: relative to the chat's folder, in
 * the workspace's own form ("workspace:/"), from the home folder or absolute. Addresses, paths that
 * climb out of the chat's folder and text no file system takes cannot. It says nothing about the disk.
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
