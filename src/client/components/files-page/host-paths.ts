import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf, joinHostPath } from '../../../shared/host-path.ts'
import { api } from '../../lib/bridge-api.ts'
import { listingPathIn } from '../../routes/_app/files/steps.ts'

export const RECENTS = 'recents:'
export const COMPUTER = 'computer:'

/** Where a root lies on this computer; nothing for Recents and the computer itself. */
export const rootHostPathOf = (root: string, home = api?.homeDir): string | undefined =>
  root === RECENTS || root === COMPUTER ? undefined : joinHostPath(expandHomePath(root, home), '')

/** A row of Recents is named by its whole path, in one piece: as a way of folders, two files of one name would be one. */
export const recentListingPath = (hostPath: string): string => encodeURIComponent(hostPath)

/** Where a path of a listing lies on this computer. */
export function hostPathIn(root: string, listingPath: string): string | undefined {
  if (root === RECENTS) return listingPath ? decodeURIComponent(listingPath) : undefined
  const from = rootHostPathOf(root)
  return from === undefined ? undefined : joinHostPath(from, listingPath)
}

/** The listing path of a thing on this computer; nothing for one that no row of this root can stand for. */
export function listingPathOf(root: string, hostPath: string, isFolder: boolean): string | undefined {
  if (root === RECENTS) return isFolder ? undefined : recentListingPath(hostPath)
  const from = rootHostPathOf(root)
  const path = from === undefined ? undefined : listingPathIn(from, hostPath)
  return path ? `${path}${isFolder ? '/' : ''}` : undefined
}

/** The folder above a root, with the one left selected; nothing above the top of a disk. */
export function rootAbove(rootHostPath: string): { root: string; select: string } | undefined {
  const root = folderOf(rootHostPath)
  const select = listingPathIn(root, rootHostPath)
  return select ? { root, select: `${select}/` } : undefined
}
