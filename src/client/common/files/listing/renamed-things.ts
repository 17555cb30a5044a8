import { sameAtEnds } from '../../../../shared/computer-folder-patch.ts'
import type { FileSystemEntry, FileSystemIndex } from './listing-index.ts'

/**
 * Compares two listings of the same folders. Returns the new path of each thing that another program has renamed, by its old one, and null
 * for a path at which another thing now is. A file that was made since the person has chosen theirs, in milliseconds, is its next version:
 * programs save through a new file, which may have another name at first, or put the old one aside.
 */
export function renamedThings(before: FileSystemIndex, after: FileSystemIndex, chosenAt: number): Map<string, string | null> {
  const renamed = new Map<string, string | null>()
  const isNextVersion = ({ createdAt }: FileSystemEntry) => createdAt !== undefined && Date.parse(createdAt) > chosenAt
  for (const [folder, entries] of after.children) {
    const known = before.children.get(folder)
    if (!known) continue
    const [start, end] = sameAtEnds(known, entries)
    const gone = byPath(known.slice(start, known.length - end))
    const fresh = byPath(entries.slice(start, entries.length - end))
    const moved = new Map<string, FileSystemEntry>()
    for (const [path, entry] of fresh) if (entry.key !== undefined && entry.key !== gone.get(path)?.key) moved.set(entry.key, entry)
    for (const [path, { key }] of gone) {
      const there = fresh.get(path)
      const now = key === undefined || key === there?.key ? undefined : moved.get(key)
      if (!now || (there && isNextVersion(there))) continue
      renamed.set(path, now.path)
      if (!isNextVersion(now) && !renamed.has(now.path)) renamed.set(now.path, null)
    }
  }
  return renamed
}

const byPath = (entries: readonly FileSystemEntry[]) => new Map(entries.map((entry) => [entry.path, entry]))
