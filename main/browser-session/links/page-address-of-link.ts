import { homedir } from 'node:os'
import path from 'node:path'
import { filePathOfTesselwickLink } from '@tesselwick/shared/app-links.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'

/**
 * The address to follow for a link in a page. The app's own links to files, which occur for example in notes, become file addresses. Others
 * are returned unchanged.
 */
export function pageAddressOfLink(address: string, home = homedir(), paths: typeof path.posix = path): string {
  const named = filePathOfTesselwickLink(address)
  if (named === undefined) return address
  const file = /^~(?=\/|$)/.test(named) ? home + named.slice(1) : named.replace(/^\/(?=[a-z]:\/)/i, '')
  return paths.isAbsolute(file) ? fileUrlOf(paths.resolve(file)) : address
}
