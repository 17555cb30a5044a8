import { isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { relativeHostPath } from '../../../../shared/host-path.ts'

/** Returns a path on this computer as a listing path below `root`, or undefined if it is outside. */
export function listingPathIn(root: string, hostPath: string): string | undefined {
  const below = relativeHostPath(root, hostPath)
  return isWindowsPath(root) ? below?.replaceAll('\\', '/') : below
}
