import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf, joinHostPath } from '../../../../shared/host-path.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { listingPathIn } from '../../../common/files/listing/listing-path.ts'

export const RECENTS = 'recents:'
export const COMPUTER = 'computer:'

/** The path of a root on this computer. Undefined for Recents and for the computer itself. */
export const rootHostPathOf = (root: string, home = api?.homeDir): string | undefined =>
  root === RECENTS || root === COMPUTER ? undefined : joinHostPath(expandHomePath(root, home), '')

/** The listing path of a file in Recents is its whole path as one segment. Otherwise two files with the same name would share a row. */
export const recentListingPath = (hostPath: string): string => encodeURIComponent(hostPath)

/** The path on this computer for a path of a listing. */
export function hostPathIn(root: string, listingPath: string): string | undefined {
  if (root === RECENTS) return listingPath ? decodeURIComponent(listingPath) : undefined
  const from = rootHostPathOf(root)
  return from === undefined ? undefined : joinHostPath(from, listingPath)
}

/** The listing path for a path on this computer. Undefined if it can't have a row under this root. */
export function listingPathOf(root: string, hostPath: string, isFolder: boolean): string | undefined {
  if (root === RECENTS) return isFolder ? undefined : recentListingPath(hostPath)
  const from = rootHostPathOf(root)
  const path = from === undefined ? undefined : listingPathIn(from, hostPath)
  return path ? `${path}${isFolder ? '/' : ''}` : undefined
}

/** The folder above a root, with the previous root selected. Undefined at the top of a disk. */
export function rootAbove(rootHostPath: string): { root: string; select: string } | undefined {
  const root = folderOf(rootHostPath)
  const select = listingPathIn(root, rootHostPath)
  return select ? { root, select: `${select}/` } : undefined
}
