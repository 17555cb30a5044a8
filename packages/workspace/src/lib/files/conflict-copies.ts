/**
 * Matches what sync services insert between a name and its extension when they keep two versions of a file:
 * "a (Ann's conflicted copy).jsonl", "a-LAPTOP.jsonl", "a 2.jsonl", "a.sync-conflict-….jsonl",
 * "a_LAPTOP_Nov-16-144540-2026_Conflict.jsonl". Put this in a pattern after a name that ends in a word character.
 */
export const CONFLICT_MARKER = String.raw`(?:[ \-(\[~].*|\.(?:sync-)?[Cc]onflict.*|_(?:.+_)?[Cc]onflict.*)`

const NAMED_BY_SERVICES = /^(?: \(.*conflicted copy.*\)|\.sync-conflict-.+|_(?:[^_]+_[^_]*\d[^_]*_)?Conflict)$/

/** Whether a sync service gave a copy of a person's file this name. Names that people give too, such as "menu-old.md", don't count. */
export function isConflictCopyOf(name: string, original: string): boolean {
  const [copy, file] = [name.normalize(), original.normalize()]
  const dot = file.lastIndexOf('.')
  const [stem, ending] = dot > 0 ? [file.slice(0, dot), file.slice(dot)] : [file, '']
  if (!copy.startsWith(stem) || !copy.endsWith(ending)) return false
  return NAMED_BY_SERVICES.test(copy.slice(stem.length, copy.length - ending.length))
}
