import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { relativeHostPath } from '../../../../shared/host-path.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { withSearch } from '../../../../shared/screens/address.ts'
import { computer } from '../../../../shared/screens/files.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { listingPathIn } from '../../../common/files/listing/listing-path.ts'
import type { OutsideTarget } from '../../documents/open-elsewhere/use-open-in-app.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'

/** Recents and the list of disks aren't folders on the computer. */
const isNoFolder = (path: string) => path === '' || path === 'computer:' || path === 'recents:'

/** The text in the field when the person begins to edit it. */
export function locationText(location: TabLocation, home = api?.homeDir): string {
  switch (location.kind) {
    case 'app':
      return location.name
    case 'apps':
      return 'Apps'
    case 'chat':
    case 'task':
      return location.title
    case 'file':
      return fileUrlOf(expandHomePath(location.path, home))
    case 'folder':
      return isNoFolder(location.path) ? '' : expandHomePath(location.path, home)
    case 'page':
      return location.url
    case 'newTab':
    case 'screen':
      return ''
  }
}

/** The folder in which a name typed without a path is looked up. */
export function hereOf(location: TabLocation, home: string): string {
  if (location.kind === 'folder' && !isNoFolder(location.path)) return expandHomePath(location.path, home)
  if (location.kind !== 'file') return home
  const path = expandHomePath(location.path, home)
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  return end < 0 ? home : path.slice(0, Math.max(end, 1))
}

/** What another program can open for a place. */
export function openInAppTargetOf(location: TabLocation, home = api?.homeDir): OutsideTarget | undefined {
  switch (location.kind) {
    case 'file':
      return { hostPath: location.path }
    case 'folder': {
      if (isNoFolder(location.path)) return undefined
      const { hostPath = expandHomePath(location.path, home), selected } = location
      return { hostPath, ...(selected !== undefined && { reveal: selected }) }
    }
    case 'page': {
      const hostPath = hostPathOfFileUrl(location.url)
      if (hostPath !== undefined) return { hostPath }
      return /^https?:/i.test(location.url) ? { url: location.url } : undefined
    }
    default:
      return undefined
  }
}

/**
 * The address of a folder, for a tab that was opened at `root` in Files. A folder below `root` keeps it in its address, so that the path
 * shown above stays the same.
 */
export function folderHrefFrom(root: string | undefined, hostPath: string, home = api?.homeDir): string {
  const below = root === undefined || isNoFolder(root) ? undefined : listingPathIn(expandHomePath(root, home), hostPath)
  if (root !== undefined && below !== undefined) return withSearch(computer.path, { root, path: below ? `${below}/` : undefined })
  return folderHref(home !== undefined && relativeHostPath(home, hostPath) === '' ? '~' : hostPath)
}
