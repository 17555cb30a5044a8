import path from 'node:path'

/** Where a file that an extension names lies in the extension's folder; nothing for one that would lie elsewhere. */
export function insideFolder(folder: string, name: string): string | undefined {
  const place = path.resolve(folder, name)
  return place.startsWith(path.resolve(folder) + path.sep) ? place : undefined
}
