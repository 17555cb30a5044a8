import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { displayHostPath } from '../../../shared/host-path.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { folderPathOf } from '../../routes/screens/files.tsx'

/** The way to the folder in which a tab's file or folder lies; none for what is no file and lies in no folder. */
export function folderCrumbs(address: string, title: string, homeDir: string | undefined): string | undefined {
  const screen = matchScreen(address)
  if (screen.kind !== 'computer' || (!screen.file && /^(?:computer|recents):$/.test(screen.root))) return undefined
  const names = namesOf(expandHomePath(screen.file || folderPathOf(screen), homeDir), homeDir)
  const above = names.slice(0, -1)
  if (!above.length) return undefined
  // A file that is called by its title is named too.
  return (screen.file && title !== names.at(-1) ? names : above).join(' › ')
}

/** A path's names as the person knows them: what lies in their home begins there. */
function namesOf(path: string, homeDir: string | undefined): string[] {
  const shown = displayHostPath(path, homeDir)
  const names = shown.split(isWindowsPath(path) ? /[/\\]+/ : /\/+/).filter(Boolean)
  return shown.startsWith('~') ? ['Home', ...names.slice(1)] : names
}
