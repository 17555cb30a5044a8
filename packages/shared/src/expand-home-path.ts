/**
 * Replaces a leading `~` with the home folder. Other paths, such as "~name", are returned unchanged, and so is every path while the home
 * folder is unknown.
 */
export function expandHomePath(path: string, homeDir: string | undefined): string {
  if (!homeDir || !/^~(?:[/\\]|$)/.test(path)) return path
  const isWindows = isWindowsPath(homeDir)
  if (path.startsWith('~\\') && !isWindows) return path
  const separator = isWindows && homeDir.includes('\\') ? '\\' : '/'
  const names = path
    .slice(1)
    .split(isWindows ? /[/\\]/ : '/')
    .filter(Boolean)
  const home = homeDir.replace(isWindows ? /(?<![/\\])[/\\]+$/ : /(?<!\/)\/+$/, '')
  if (names.length) return [home, ...names].join(separator)
  // If the home folder is the root or a bare drive, its separator is kept.
  return home === '' || /^[a-z]:$/i.test(home) ? home + separator : home
}

/** Whether a path is written as on Windows: with a drive, or on a network share. */
export function isWindowsPath(path: string): boolean {
  return /^(?:[a-z]:(?:[/\\]|$)|\\\\)/i.test(path)
}
