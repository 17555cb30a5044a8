import type { AppTab } from '../../../../../shared/kept-tabs.ts'
import { isSiteGroup } from '../../../../../shared/tab-groups.ts'
import { siteGroupsOfTabs } from '../../tab-model/strip-model.ts'
import type { WindowTab } from '../../tab-model/window-tab.ts'

type Groups = ReadonlySet<string>
type PutAwaySites = Readonly<Record<string, readonly WindowTab[]>>

type Standing = {
  tabs: readonly WindowTab[]
  /** The site groups on which tabs of this window's strip stand, also further back. */
  open: Groups
  /** Those on which one stood since the window opened. */
  heldHere: Groups
  /** Those that another window has, or is about to. Asking for them halts the window, so that is only done where one has left its strip. */
  elsewhere: () => Groups
  /** The strip's closed tabs, which can come back. */
  closed: readonly AppTab[]
  putAway: PutAwaySites
}

/** The sites that no strip has any more, and the pages that are put by for closed tabs to come back with. */
export function leavingSites({ closed, elsewhere, heldHere, open, putAway, tabs }: Standing): {
  leaving: string[]
  putAway: PutAwaySites
} {
  const listed = new Set(tabs.flatMap(({ group }) => (group !== undefined && isSiteGroup(group) ? [group] : [])))
  const left = listed.intersection(heldHere).difference(open)
  const leaving = left.size ? Array.from(left.difference(elsewhere())) : []
  // A closed tab may have gone on from a page, and has it behind it when it comes back.
  const reopenable = siteGroupsOfTabs(closed)
  const kept = Object.entries(putAway).filter(([group]) => reopenable.has(group) || open.has(group))
  const added = leaving.filter((group) => reopenable.has(group)).map((group) => [group, tabs.filter((tab) => tab.group === group)] as const)
  const isSame = !added.length && kept.length === Object.keys(putAway).length
  return { leaving, putAway: isSame ? putAway : Object.fromEntries([...kept, ...added]) }
}
