import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf, joinHostPath, nameOf, nameOfPath, relativeHostPath } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'

export type Crumb = {
  label: string
  /** The path, if the part is a folder of this computer. */
  path?: string
  /** Where a click leads. */
  to?: { kind: 'screen'; href: string }
}

/** A disk, a cloud folder or a chat's folder, which has a name of its own. */
export type Volume = { kind: string; name: string; path: string }
type Places = { home?: string; volumes?: readonly Volume[] }

/** The location that a tab's row shows. */
export type TrailLocation =
  | { kind: 'app'; name: string }
  | { kind: 'apps' | 'newTab' | 'page' }
  | { kind: 'chat' | 'task'; title: string }
  | { kind: 'file'; path: string }
  | { kind: 'folder'; path: string; picked?: number }
  | { kind: 'screen' }

const screen = (href: string): Crumb['to'] => ({ kind: 'screen', href })

export function locationCrumbs(location: TrailLocation, places: Places = {}): Crumb[] {
  switch (location.kind) {
    case 'app':
      return [{ label: 'Apps', to: screen('/apps') }, { label: location.name }]
    case 'apps':
      return [{ label: 'Apps' }]
    case 'chat':
    case 'task':
      return [{ label: location.title }]
    case 'file':
      return pathCrumbs(location.path, places)
    case 'folder': {
      const { path, picked } = location
      if (path === 'computer:') return [{ label: osConventions().computer }]
      if (path === 'recents:') return [{ label: 'Recents' }]
      if (picked === undefined) return pathCrumbs(path, places)
      return [...(path ? pathCrumbs(path, { ...places, linksLast: true }) : []), { label: `${picked} items` }]
    }
    case 'screen':
      return [{ label: 'Extensions' }]
    // The address of a website isn't a path of folders.
    case 'newTab':
    case 'page':
      return []
  }
}

/**
 * The folders on the way to a path, starting from a place that the person knows: their home folder, a disk or a cloud folder. All but the
 * last are links. A path that isn't on this computer is shown as plain names.
 */
export function pathCrumbs(path: string, { home, linksLast = false, volumes = [] }: Places & { linksLast?: boolean } = {}): Crumb[] {
  const whole = joinHostPath(expandHomePath(path, home), '')
  const start = startOf(whole, { home, volumes })
  const crumbs: { label: string; path: string }[] = []
  let at = whole
  for (; nameOfPath(at) && !(start && isSame(start.path, at)); at = folderOf(at)) crumbs.unshift({ label: nameOfPath(at), path: at })
  if (start) crumbs.unshift({ label: start.name, path: start.path })
  // A drive or network share without a name.
  else if (isWindowsPath(at)) crumbs.unshift({ label: at.replace(/[\\/]+$/, ''), path: at })
  else if (!at) return crumbs.map(({ label }) => ({ label }))
  return crumbs.map((crumb, index) => ({
    ...crumb,
    ...((linksLast || index < crumbs.length - 1) && { to: screen(folderHref(crumb.path)) }),
  }))
}

/** A path as one line: "Workspace › Letters › Anna.docx". What is in the home folder begins there. */
export function pathWords(path: string, places: Places = {}): string {
  const [first, ...others] = pathCrumbs(path, places)
  if (!first || first.path !== places.home) return [first, ...others].map((crumb) => crumb?.label).join(' › ')
  return others.map(({ label }) => label).join(' › ') || first.label
}

/** The chat's folder that contains a path. `parents` are the folders in which each chat has one, named by its id. */
export function chatFolderOf(path: string, parents: readonly string[] = []): { id: string; path: string } | undefined {
  for (const parent of parents) {
    const [id] = relativeHostPath(parent, path)?.split(/[\\/]/) ?? []
    if (id) return { id, path: joinHostPath(parent, id) }
  }
  return undefined
}

/** Where the trail of a path begins. A cloud folder or a chat's folder inside the home folder counts as a place of its own. */
function startOf(path: string, { home, volumes = [] }: Places): { name: string; path: string } | undefined {
  const volume = volumeOf(path, volumes)
  if (isInHome(path, home) && !isOwnPlace(volume, home)) return { name: nameOf(home!), path: home! }
  return volume
}

/**
 * The named place that contains a path. If there are several, it is the innermost one. Of two names for the same folder, the first counts.
 */
export const volumeOf = (path: string, volumes: readonly Volume[]): Volume | undefined =>
  volumes
    .filter((volume) => relativeHostPath(volume.path, path) !== undefined)
    .reduce<Volume | undefined>((best, one) => (best && withoutEnd(best.path) >= withoutEnd(one.path) ? best : one), undefined)
const withoutEnd = (path: string) => joinHostPath(path, '').length

/** The top of a disk never counts as the home folder, whatever the environment says. */
export const isInHome = (path: string, home: string | undefined): boolean =>
  home !== undefined && nameOfPath(home) !== '' && relativeHostPath(home, path) !== undefined
/** Whether a volume is inside the home folder. */
export const isOwnPlace = (volume: Volume | undefined, home: string | undefined): boolean =>
  volume !== undefined && isInHome(volume.path, home) && !isSame(home!, volume.path)

const isSame = (one: string, other: string) => relativeHostPath(one, other) === ''
