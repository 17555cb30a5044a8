import type { DraftContext } from '../../../../shared/drafts.ts'
import { lineKeyOf } from './context-lines.ts'

/** By tab id. */
type LinesByTab = ReadonlyMap<string, readonly DraftContext[]>
type KeysByTab = ReadonlyMap<string, readonly string[]>

/**
 * A draft's lines after its tabs have changed, or nothing where they agree. `seen` has what each tab stood for when it was last looked
 * at: a tab on its way from page to page stands for nothing, and keeps its line meanwhile.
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
