import { isWindowsPath } from './expand-home-path.ts'

/**
 * A path of this computer as a `file://` address, with every name encoded, so that "#" and "?" stay in
 * it. A folder loses its last separator: add one before relative addresses are read against it.
 */
export function fileUrlOf(hostPath: string): string {
  const isWindows = isWindowsPath(hostPath)
  const isShare = hostPath.startsWith('\\\\')
  const names = hostPath
    .split(isWindows ? /[/\\]/ : '/')
    .filter(Boolean)
    .map(encodeURIComponent)
  return `file://${isShare ? '' : '/'}${names.join('/')}`
}

/** The path behind a `file:` address in this computer's own form, shares and drives included, or nothing. */
export function hostPathOfFileUrl(address: string): string | undefined {
  const url = /^file:/i.test(address) ? URL.parse(address) : undefined
  if (!url) return undefined
  let path: string
  try {
    path = decodeURIComponent(url.pathname)
  } catch {
    // Not written by a program: no path can be told from it.
    return undefined
  }
  if (path.includes('\0')) return undefined
  if (url.hostname && url.hostname !== 'localhost') return `\\\\${url.hostname}${path.replaceAll('/', '\\')}`
  const drive = /^\/([a-z]:)(?:\/(.*))?$/is.exec(path)
  return drive ? `${drive[1]}\\${(drive[2] ?? '').replaceAll('/', '\\')}` : path
}
