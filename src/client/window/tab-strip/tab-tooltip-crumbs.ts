import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { pathCrumbs, type Volume } from '../../common/files/trail/crumbs.ts'
import { folderPathOf } from '../../common/screen-names/files.tsx'

/** The file or folder of this computer that a tab shows. */
export function placeAt(address: string, home: string | undefined): { isFile: boolean; path: string } | undefined {
  const screen = matchScreen(address)
  if (screen.kind !== 'computer' || (!screen.file && /^(?:computer|recents):$/.test(screen.root))) return undefined
  return { isFile: Boolean(screen.file), path: expandHomePath(screen.file || folderPathOf(screen), home) }
}

/** The path to the folder that contains a tab's file or folder. Undefined for everything else. */
export function folderCrumbs(
  address: string,
  title: string,
  { home, volumes }: { home?: string; volumes?: readonly Volume[] },
): string | undefined {
  const place = placeAt(address, home)
  if (!place) return undefined
  const names = pathCrumbs(place.path, { home, volumes }).map(({ label }) => label)
  const above = names.slice(0, -1)
  if (!above.length) return undefined
  // If a file goes by its title, add its file name.
  return (place.isFile && title !== names.at(-1) ? names : above).join(' › ')
}
