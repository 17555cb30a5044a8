// Resolves a path that is typed in a folder: a plain name is relative to that folder, and dots are resolved.

type Over = { /** The folder to which the path is relative. */ here: string; home: string }

const separatorIn = (path: string) => (path.includes('\\') && !path.includes('/') ? '\\' : '/')
const HOME = /^~(?=[\\/]|$)/
const FROM_ROOT = /^(?:\/|\\\\|[a-z]:[\\/])/i

/** Returns the full path on this computer for a typed one. */
export function typedHostPath(written: string, { here, home }: Over): string {
  if (HOME.test(written)) return resolveDots(home + written.slice(1))
  if (FROM_ROOT.test(written)) return resolveDots(written)
  if (!written) return resolveDots(here)
  return resolveDots(here.replace(/[\\/]+$/, '') + separatorIn(here) + written)
}

/** Resolves "." and ".." in an absolute path, which never lead above its root. */
export function resolveDots(path: string): string {
  if (!/(?:^|[\\/])\.{1,2}(?=[\\/]|$)/.test(path)) return path
  const separator = separatorIn(path)
  const root = /^(?:[a-z]:[\\/]|\\\\[^\\/]+[\\/][^\\/]+[\\/]?)/i.exec(path)?.[0] ?? '/'
  const kept: string[] = []
  for (const name of path.slice(root.length).split(separator === '/' && root === '/' ? /\/+/ : /[\\/]+/)) {
    if (name === '..') kept.pop()
    else if (name && name !== '.') kept.push(name)
  }
  const isFolder = /[\\/]$/.test(path) && kept.length > 0
  return root + kept.join(separator) + (isFolder ? separator : '')
}

/** Returns the folder to list for a typed path, the part of the text that names it, and the beginning of the name that is being typed. */
export function pathQuery(typed: string, over: Over): { folder: string; lead: string; prefix: string } {
  if (typed === '~') return { folder: over.home, lead: '~/', prefix: '' }
  const end = Math.max(typed.lastIndexOf('/'), typed.lastIndexOf('\\')) + 1
  const folder = typedHostPath(typed.slice(0, end), over)
  const isRoot = /^(?:[\\/]|[a-z]:[\\/])$/i.test(folder)
  return { folder: isRoot ? folder : folder.replace(/[\\/]+$/, '') || folder, lead: typed.slice(0, end), prefix: typed.slice(end) }
}
