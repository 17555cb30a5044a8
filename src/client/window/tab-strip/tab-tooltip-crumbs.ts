import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { displayHostPath } from '../../../shared/host-path.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { folderPathOf } from '../../common/screen-names/files.tsx'

/** The path to the folder that contains a tab's file or folder. Undefined for everything else. */
export function folderCrumbs(address: string, title: string, homeDir: string | undefined): string | undefined {
  const screen = matchScreen(address)
  if (screen.kind !== 'computer' || (!screen.file && /^(?:computer|recents):$/.test(screen.root))) return undefined
  const names = namesOf(expandHomePath(screen.file || folderPathOf(screen), homeDir), homeDir)
  const above = names.slice(0, -1)
  if (!above.length) return undefined
  // If a file goes by its title, add its file name.
  return (screen.file && title !== names.at(-1) ? names : above).join(' › ')
}

/** The parts of a path for display. Inside the home folder, the path begins there. */
function namesOf(path: string, homeDir: string | undefined): string[] {
  const shown = displayHostPath(path, homeDir)
  const names = shown.split(isWindowsPath(path) ? /[/\\]+/ : /\/+/).filter(Boolean)
  return shown.startsWith('~') ? ['Home', ...names.slice(1)] : names
}
