import { homedir } from 'node:os'
import path from 'node:path'
import { filePathOfTesselwickLink } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'

/**
 * The address to follow for a link of a page. The app's own links to files, as in notes below the home folder, are followed as the
 * files' addresses; any other address as it is.
 */
export function pageAddressOfLink(address: string, home = homedir(), paths: typeof path.posix = path): string {
  const named = filePathOfTesselwickLink(address)
  if (named === undefined) return address
  const file = /^~(?=\/|$)/.test(named) ? home + named.slice(1) : named.replace(/^\/(?=[a-z]:\/)/i, '')
  return paths.isAbsolute(file) ? fileUrlOf(paths.resolve(file)) : address
}
