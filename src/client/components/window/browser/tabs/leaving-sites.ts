import { isSiteGroup } from '../../../../../shared/tab-groups.ts'
import type { WindowTab } from '../../tab-model/window-tab.ts'

type Groups = ReadonlySet<string>
type PutAwaySites = Readonly<Record<string, readonly WindowTab[]>>

type Standing = {
  tabs: readonly WindowTab[]
  /** The site groups on which tabs of this window's strip stand, also further back. */
  open: Groups
  /** Those on which one stood since the window opened. */
  heldHere: Groups
  /** Those that another window has, or is about to. */
  elsewhere: Groups
  /** Those to which a closed tab can come back. */
  reopenable: Groups
  putAway: PutAwaySites
}

/** The sites that no strip has any more, and the pages that are put by for closed tabs to come back with. */
export function leavingSites({ elsewhere, heldHere, open, putAway, reopenable, tabs }: Standing): {
  leaving: string[]
  putAway: PutAwaySites
} {
  const listed = new Set(tabs.flatMap(({ group }) => (group !== undefined && isSiteGroup(group) ? [group] : [])))
  const leaving = Array.from(listed).filter((group) => heldHere.has(group) && !open.has(group) && !elsewhere.has(group))
  const kept = Object.entries(putAway).filter(([group]) => reopenable.has(group) || open.has(group))
  const added = leaving.filter((group) => reopenable.has(group)).map((group) => [group, tabs.filter((tab) => tab.group === group)] as const)
  const isSame = !added.length && kept.length === Object.keys(putAway).length
  return { leaving, putAway: isSame ? putAway : Object.fromEntries([...kept, ...added]) }
}
