import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { sameAtEnds } from '../../../../shared/computer-folder-patch.ts'
import type { FileSystemEntry, FileSystemIndex } from './listing-index.ts'

/**
 * Compares two listings of the same folders. Returns the new path of each thing that another program has renamed, by its old one, and null
 * for a path at which another thing now is. A file that was saved as a new one under its name is still the same to the person.
 */
export function renamedThings(before: FileSystemIndex, after: FileSystemIndex): Map<string, string | null> {
  const renamed = new Map<string, string | null>()
  for (const [folder, entries] of after.children) {
    const known = before.children.get(folder)
    if (!known) continue
    const [start, end] = sameAtEnds(known, entries)
    const gone = keysOf(known.slice(start, known.length - end))
    const fresh = keysOf(entries.slice(start, entries.length - end))
    const placeOf = new Map<string, string>()
    for (const [path, key] of fresh) if (key !== undefined && key !== gone.get(path)) placeOf.set(key, path)
    for (const [path, key] of gone) {
      const to = key === undefined || key === fresh.get(path) ? undefined : placeOf.get(key)
      if (to === undefined) continue
      const mayBeSaving = isSaving(path, to)
      if (mayBeSaving && fresh.has(path)) continue
      renamed.set(path, to)
      if (!mayBeSaving && !renamed.has(to)) renamed.set(to, null)
    }
  }
  return renamed
}

/**
 * Whether a program may have renamed a file only to save one. The new version comes from a file with another extension, or the old one is put
 * aside as such a file.
 */
export const isSaving = (from: string, to: string): boolean => extensionOf(from) !== extensionOf(to)

const keysOf = (entries: readonly FileSystemEntry[]) => new Map(entries.map(({ key, path }) => [path, key]))
