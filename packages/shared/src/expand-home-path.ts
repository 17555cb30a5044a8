/**
 * A path with a leading `~` written out under the home folder. Any other path, "~name" among them,
 * and every path while the home folder is unknown, is answered as given.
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
  // The root as a home folder, and a bare drive, keep their separator.
  return home === '' || /^[a-z]:$/i.test(home) ? home + separator : home
}

/** Whether a path is spelled the Windows way: from a drive, or on a share. */
export function isWindowsPath(path: string): boolean {
  return /^(?:[a-z]:(?:[/\\]|$)|\\\\)/i.test(path)
}
