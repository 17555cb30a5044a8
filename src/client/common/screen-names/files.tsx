/*
 * Names the screen for files and folders, whose address is an optional file, or a root with a
 * relative path. An open file takes precedence in the icon, title and location.
 */
import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import type { ShownScreen } from '../../../shared/screens/screens.ts'
import { FileTypeIcon } from '../file-visuals/file-type-icon.tsx'
import { PlaceIcon } from './place-icon.tsx'
import { api } from '../base/bridge-api.ts'
import type { ScreenNames, WindowScreen } from './window-screen.ts'

type ComputerScreen = Extract<ShownScreen, { kind: 'computer' }>
type FolderScreen = Pick<ComputerScreen, 'path' | 'root'>

export const computer: WindowScreen<ComputerScreen> = {
  place: 'files',
  icon: ({ file }) => (file ? <FileTypeIcon fileName={nameOfFile(file)} /> : <PlaceIcon place="files" />),
  title: (screen, names) => (screen.file ? (names.fileTitles?.[screen.file] ?? nameOfFile(screen.file)) : folderTitle(screen, names)),
  location: (screen) =>
    screen.file ? { kind: 'file', name: nameOfFile(screen.file), path: screen.file } : { kind: 'folder', path: folderPathOf(screen) },
}

/** Returns a folder's name as at the end of the location row. */
export function folderTitle(tab: FolderScreen, { volumes = [] }: Pick<ScreenNames, 'volumes'> = {}): string {
  // These special roots aren't disk paths, so they are handled before any path is built.
  if (tab.root === 'recents:') return 'Recents'
  const conventions = osConventions()
  if (tab.root === 'computer:') return conventions.computer
  const path = expandHomePath(folderPathOf(tab), api?.homeDir)
  // Both sides lose their trailing separators, so `/Volumes/USB/` matches `/Volumes/USB`.
  const volume = volumes.find((one) => withoutEnd(one.path) === withoutEnd(path))
  if (volume) return volume.name
  // The root of a disk whose name isn't known yet.
  return /^(?:[a-z]:)?[/\\]*$/i.test(path) ? conventions.computer : (lastNameOf(path) ?? conventions.computer)
}

/** Returns the full path of a folder screen. Its address consists of a root and a relative path. */
export function folderPathOf({ path, root }: FolderScreen): string {
  if (!path) return root
  // A root without backslashes is joined with a slash, even on Windows. `/data` and `a/b` give
  // `/data/a/b`, and a root that already ends with the separator gets no second one.
  const separator = isWindowsPath(root) && root.includes('\\') ? '\\' : '/'
  return root.endsWith(separator) ? root + path : root + separator + path
}

/**
 * Elsewhere than on Windows, a backslash can belong to a name, so only slashes are cut.
 */
const withoutEnd = (path: string) => path.replace(isWindowsPath(path) ? /[/\\]+$/ : /\/+$/, '')

const nameOfFile = (path: string) => lastNameOf(path) ?? path

/**
 * Dropping empty pieces ignores leading, doubled and trailing separators. For `/` nothing remains,
 * so callers need a fallback.
 */
const lastNameOf = (path: string): string | undefined =>
  path
    .split(isWindowsPath(path) ? /[/\\]/ : '/')
    .filter(Boolean)
    .at(-1)
