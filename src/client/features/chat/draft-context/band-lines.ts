import type { DraftContext } from '../../../../shared/drafts.ts'
import { lineKeyOf } from './context-lines.ts'

/** By tab id. */
type LinesByTab = ReadonlyMap<string, readonly DraftContext[]>
type KeysByTab = ReadonlyMap<string, readonly string[]>

/**
 * Updates a draft's context lines after its tabs have changed. Returns undefined if nothing changes. `seen` holds the keys that each tab
 * had when last checked. A tab that is just loading another page has none, and keeps its line until then.
 */
export function contextFollowingBand(context: readonly DraftContext[], now: LinesByTab, seen: KeysByTab): DraftContext[] | undefined {
  const shown = new Set(now.values().flatMap((lines) => lines.map(lineKeyOf)))
  const gone = new Set<string>()
  for (const [tab, keys] of seen) {
    if (now.get(tab)?.length === 0) continue
    for (const key of keys) if (!shown.has(key)) gone.add(key)
  }
  const kept = context.filter((line) => !gone.has(lineKeyOf(line)))
  const known = new Set(kept.map(lineKeyOf))
  const added = now
    .values()
    .flatMap((lines) => lines)
    .filter((line) => !known.has(lineKeyOf(line)) && known.add(lineKeyOf(line)))
    .toArray()
  return kept.length === context.length && !added.length ? undefined : [...kept, ...added]
}
