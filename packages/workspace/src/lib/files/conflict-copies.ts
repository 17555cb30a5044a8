/**
 * Matches what sync services insert between a name and its extension when they keep two versions of a file:
 * "a (Ann's conflicted copy).jsonl", "a-LAPTOP.jsonl", "a 2.jsonl", "a.sync-conflict-….jsonl",
 * "a_LAPTOP_Nov-16-144540-2026_Conflict.jsonl". Put this in a pattern after a name that ends in a word character.
 */
export const CONFLICT_MARKER = String.raw`(?:[ \-(\[~].*|\.(?:sync-)?[Cc]onflict.*|_(?:.+_)?[Cc]onflict.*)`
