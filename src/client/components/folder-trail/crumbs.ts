import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf, joinHostPath, nameOf, nameOfPath, relativeHostPath } from '../../../shared/host-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { folderHref } from '../../../shared/screen-routes.ts'

/** One part of a trail. */
export type Crumb = {
  label: string
  /** A folder as the computer knows it. */
  path?: string
  /** Where a press leads. */
  to?: { kind: 'screen'; href: string }
}

/** A disk or a cloud folder that the computer knows by name. */
export type Volume = { kind: string; name: string; path: string }
type Places = { home?: string; volumes?: readonly Volume[] }

/** What a tab's row says it stands at. */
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
    // A site is one thing typed, not a way walked.
    case 'newTab':
    case 'page':
      return []
  }
}

/**
 * The folders on the way to a path, from where the person knows it: their home, a disk or a cloud folder. All but the last lead there.
 * What is no place on this computer reads as names alone.
 */
export function pathCrumbs(path: string, { home, linksLast = false, volumes = [] }: Places & { linksLast?: boolean } = {}): Crumb[] {
  const whole = joinHostPath(expandHomePath(path, home), '')
  const start = startOf(whole, { home, volumes })
  const crumbs: { label: string; path: string }[] = []
  let at = whole
  for (; nameOfPath(at) && !(start && isSame(start.path, at)); at = folderOf(at)) crumbs.unshift({ label: nameOfPath(at), path: at })
  if (start) crumbs.unshift({ label: start.name, path: start.path })
  // A drive or a share that nothing names.
  else if (isWindowsPath(at)) crumbs.unshift({ label: at.replace(/[\\/]+$/, ''), path: at })
  else if (!at) return crumbs.map(({ label }) => ({ label }))
  return crumbs.map((crumb, index) => ({
    ...crumb,
    ...((linksLast || index < crumbs.length - 1) && { to: screen(folderHref(crumb.path)) }),
  }))
}

/** Where a path's trail begins. A cloud folder kept in the home folder is a place of its own. */
function startOf(path: string, { home, volumes = [] }: Places): { name: string; path: string } | undefined {
  const volume = volumeOf(path, volumes)
  if (isInHome(path, home) && !isOwnPlace(volume, home)) return { name: nameOf(home!), path: home! }
  return volume
}

/** The named place that holds a path: of several the innermost, and of two for one folder the first. */
export const volumeOf = (path: string, volumes: readonly Volume[]): Volume | undefined =>
  volumes
    .filter((volume) => relativeHostPath(volume.path, path) !== undefined)
    .reduce<Volume | undefined>((best, one) => (best && withoutEnd(best.path) >= withoutEnd(one.path) ? best : one), undefined)
const withoutEnd = (path: string) => joinHostPath(path, '').length

/** The top of a disk is nobody's home, whatever the environment says. */
export const isInHome = (path: string, home: string | undefined): boolean =>
  home !== undefined && nameOfPath(home) !== '' && relativeHostPath(home, path) !== undefined
/** Whether a volume lies inside the home folder. */
export const isOwnPlace = (volume: Volume | undefined, home: string | undefined): boolean =>
  volume !== undefined && isInHome(volume.path, home) && !isSame(home!, volume.path)

const isSame = (one: string, other: string) => relativeHostPath(one, other) === ''
