import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { pathCrumbs, type Volume } from '../../common/files/trail/crumbs.ts'
import { folderPathOf } from '../../common/screen-names/files.tsx'

/** The path of a tab's file or folder on this computer. */
export function pathAt(address: string, homeDir: string | undefined): string | undefined {
  const screen = matchScreen(address)
  if (screen.kind !== 'computer' || (!screen.file && /^(?:computer|recents):$/.test(screen.root))) return undefined
  return expandHomePath(screen.file || folderPathOf(screen), homeDir)
}

/** The path to the folder that contains a tab's file or folder. Undefined for everything else. */
export function folderCrumbs(
  address: string,
  title: string,
  { home, volumes }: { home?: string; volumes?: readonly Volume[] },
): string | undefined {
  const path = pathAt(address, home)
  if (path === undefined) return undefined
  const names = pathCrumbs(path, { home, volumes }).map((crumb) => (crumb.path === home ? 'Home' : crumb.label))
  const above = names.slice(0, -1)
  if (!above.length) return undefined
  // If a file goes by its title, add its file name.
  return (isFile(address) && title !== names.at(-1) ? names : above).join(' › ')
}

function isFile(address: string): boolean {
  const screen = matchScreen(address)
  return screen.kind === 'computer' && Boolean(screen.file)
}
