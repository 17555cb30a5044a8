import { isWindowsPath } from './expand-home-path.ts'

/**
 * Turns a path on this computer into a `file://` address. Every name is encoded, so "#" and "?" remain part of the path. A folder loses its
 * trailing separator: add one before resolving relative addresses against it.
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

/** The path that a `file:` address names, in this computer's own form. Handles network shares and drives. Nothing for other addresses. */
export function hostPathOfFileUrl(address: string): string | undefined {
  const url = /^file:/i.test(address) ? URL.parse(address) : undefined
  if (!url) return undefined
  let path: string
  try {
    path = decodeURIComponent(url.pathname)
  } catch {
    // No program writes such an address, so the path can't be known.
    return undefined
  }
  if (path.includes('\0')) return undefined
  if (url.hostname && url.hostname !== 'localhost') return `\\\\${url.hostname}${path.replaceAll('/', '\\')}`
  const drive = /^\/([a-z]:)(?:\/(.*))?$/is.exec(path)
  return drive ? `${drive[1]}\\${(drive[2] ?? '').replaceAll('/', '\\')}` : path
}
